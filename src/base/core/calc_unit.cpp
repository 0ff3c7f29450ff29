#include "base/core/calc_unit.h"

// The order of the operations is part of the definition: the same length shows the same last digit
// everywhere.

double calc_unit_to_unit(int from, int to, int dpi, double value) {
    if (dpi <= 0)
        dpi = 300;
    switch (from) {
    case UNIT_MIL:
        return calc_mil_to_unit(to, dpi, value);
    case UNIT_INCH:
        return calc_inch_to_unit(to, dpi, value);
    case UNIT_MM:
        return calc_mm_to_unit(to, dpi, value);
    case UNIT_CM:
        return calc_cm_to_unit(to, dpi, value);
    default:
        return calc_pixel_to_unit(to, dpi, value);
    }
}

double calc_pixel_to_unit(int to, int dpi, double value) {
    switch (to) {
    case UNIT_MIL:
        return value * 1000.0 / dpi;
    case UNIT_INCH:
        return value / dpi;
    case UNIT_MM:
        return value * 25.4 / dpi;
    case UNIT_CM:
        return value * 2.54 / dpi;
    default:
        return value;
    }
}

double calc_mil_to_unit(int to, int dpi, double value) {
    switch (to) {
    case UNIT_PIXEL:
        return value * dpi / 1000.0;
    case UNIT_INCH:
        return value / 1000.0;
    case UNIT_MM:
        return value * 0.0254;
    case UNIT_CM:
        return value * 0.00254;
    default:
        return value;
    }
}

double calc_inch_to_unit(int to, int dpi, double value) {
    switch (to) {
    case UNIT_PIXEL:
        return value * dpi;
    case UNIT_MIL:
        return value * 1000.0;
    case UNIT_MM:
        return value * 25.4;
    case UNIT_CM:
        return value * 2.54;
    default:
        return value;
    }
}

double calc_mm_to_unit(int to, int dpi, double value) {
    switch (to) {
    case UNIT_PIXEL:
        return value / 25.4 * dpi;
    case UNIT_MIL:
        return value / 0.0254;
    case UNIT_INCH:
        return value / 25.4;
    case UNIT_CM:
        return value / 10.0;
    default:
        return value;
    }
}

double calc_cm_to_unit(int to, int dpi, double value) {
    switch (to) {
    case UNIT_PIXEL:
        return value / 2.54 * dpi;
    case UNIT_MIL:
        return value / 0.00254;
    case UNIT_INCH:
        return value / 2.54;
    case UNIT_MM:
        return value * 10.0;
    default:
        return value;
    }
}

double calc_unit_to_pixel(int from, int dpi, double value) {
    switch (from) {
    case UNIT_MIL:
        return value * dpi / 1000.0;
    case UNIT_INCH:
        return value * dpi;
    case UNIT_MM:
        return value * dpi / 25.4;
    case UNIT_CM:
        return value * dpi / 2.54;
    default:
        return value;
    }
}
