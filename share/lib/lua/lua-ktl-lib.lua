-- Helpers for scripts that drive the workstation. A script loads them with
--
--     local ktl = dofile(ktl_lib)
--     ktl.for_each_image(function() lua_rotate(90) end)

local ktl = {}

-- The operator has pressed Stop.
function ktl.stopped()
    return lua_get_stop() ~= 0
end

-- Sends a signal. The message is a text, a table of fields, or nothing.
function ktl.send(signal, message)
    if type(message) == "table" then
        local fields = {}
        for key, value in pairs(message) do
            local escaped = tostring(value):gsub("[%%&=]", function(c) return ("%%%02X"):format(c:byte()) end)
            fields[#fields + 1] = key .. "=" .. escaped
        end
        table.sort(fields)
        message = table.concat(fields, "&")
    end
    return lua_signal_send(signal, message or "")
end

-- Makes each image of the open job the current one and calls action(number), from 1, until the last one or a
-- stop. Returns the number of images visited. The job has to hold at least one.
function ktl.for_each_image(action)
    local count = 0
    lua_first_image()
    while not ktl.stopped() do
        count = count + 1
        action(count)
        if lua_next_image() == 0 then
            break
        end
    end
    return count
end

return ktl
