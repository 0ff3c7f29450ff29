#!/bin/bash
# Runs the batch script of a job on one page; finalize calls this for every page.
#
# The first argument is the script. It gets the others:
#    1 the captured image            7 the page's file id
#    2 the file to make              8 the job's name
#    3 the folder for logs           9 the folder of the file to make
#    4 the log to write to          10 that file's name without extension
#    5 the capture folder           11 a name for a temporary file
#    6 the destination folder
# Any status but 0 fails the page.
script=$1
shift
exec /bin/bash -- "$script" "$@"
