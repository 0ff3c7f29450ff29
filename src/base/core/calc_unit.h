// Lengths on the scanner in pixels and physical units.
#pragma once

enum : int { UNIT_PIXEL = 1, UNIT_MIL = 2, UNIT_INCH = 3, UNIT_MM = 4, UNIT_CM = 5 };

// A dpi below 1 means 300; an unknown `from` means pixels; an unknown `to` leaves the value.
double calc_unit_to_unit(int from, int to, int dpi, double value);

// One side fixed; the dpi is taken as it is.
double calc_pixel_to_unit(int to, int dpi, double value);
double calc_mil_to_unit(int to, int dpi, double value);
double calc_inch_to_unit(int to, int dpi, double value);
double calc_mm_to_unit(int to, int dpi, double value);
double calc_cm_to_unit(int to, int dpi, double value);
double calc_unit_to_pixel(int from, int dpi, double value);
