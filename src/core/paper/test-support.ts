/**
 * How far apart two colours are. Text against its background is judged by contrast ratio; two patches of colour by
 * perceptual difference, since they may differ in hue and not in brightness.
 */

import type { Rgb } from './theme.ts';

type Triple = readonly [number, number, number];

/** XYZ of white under D65, the white of sRGB. */
const WHITE: Triple = [0.95047, 1, 1.08883];

/** The WCAG 2 contrast ratio, from 1 (equal) to 21. */
export function contrastRatio(a: Rgb, b: Rgb): number {
  const [luminanceA, luminanceB] = [toXyz(a)[1], toXyz(b)[1]];
  return (Math.max(luminanceA, luminanceB) + 0.05) / (Math.min(luminanceA, luminanceB) + 0.05);
}

/** The CIE76 difference: below 2.3 two patches look the same, about 10 they are clearly different, above 25 at a glance. */
export function colorDifference(a: Rgb, b: Rgb): number {
  const [labA, labB] = [rgbToLab(a), rgbToLab(b)];
  return Math.hypot(labA[0] - labB[0], labA[1] - labB[1], labA[2] - labB[2]);
}

/** CIELAB: L, a, b. */
function rgbToLab(rgb: Rgb): Triple {
  const xyz = toXyz(rgb);
  const [x, y, z] = [labCurve(xyz[0] / WHITE[0]), labCurve(xyz[1] / WHITE[1]), labCurve(xyz[2] / WHITE[2])];
  return [116 * y - 16, 500 * (x - y), 200 * (y - z)];
}

function toXyz([red, green, blue]: Rgb): Triple {
  const [r, g, b] = [linear(red), linear(green), linear(blue)];
  return [
    0.4124 * r + 0.3576 * g + 0.1805 * b,
    0.2126 * r + 0.7152 * g + 0.0722 * b,
    0.0193 * r + 0.1192 * g + 0.9505 * b,
  ];
}

function linear(component: number): number {
  const value = component / 255;
  return value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4;
}

function labCurve(t: number): number {
  return t > (6 / 29) ** 3 ? Math.cbrt(t) : t / (3 * (6 / 29) ** 2) + 4 / 29;
}
