// A translucent volume with the refractive index IOR. Needs no other file.
//
// Along a unit of length, which files don't name, it scatters SigmaS of the light and absorbs SigmaA.

// How light scatters, per solid angle, for the cosine between its old and its new way. g is PhaseFuncG.
float HenyeyGreenstein(float cosine, float g)
{
    return (1.0 - g * g) / (12.5663706 * pow(1.0 + g * g - 2.0 * g * cosine, 1.5));
}
