/*
 * Computes a landscape point by point and exports it as a greyscale engraving. The picture
 * function calls landscape once for each pixel, here 576 x 432 times, with coordinates from 0 to
 * 1.
 */
import { picture, type SampleDesign } from './design';

/** Mountain ridges, each darker than the one behind it: their height and lightness. */
const RIDGES = [
  { base: 0.52, lightness: 0.72, waves: [2.3, 5.1, 11.7] },
  { base: 0.64, lightness: 0.52, waves: [1.7, 4.3, 13.1] },
  { base: 0.78, lightness: 0.3, waves: [2.9, 6.7, 17.3] },
  { base: 0.92, lightness: 0.12, waves: [1.3, 7.9, 23.9] },
];

function landscape(x: number, y: number): number {
  // The factors 4 and 3 match the sides of the 72 x 54 mm box, so the sun is round: 0.09 of the
  // width and 0.12 of the height are both 6.48 mm.
  const isSun = Math.hypot((x - 0.68) * 4, (y - 0.26) * 3) < 0.36;
  let light = isSun ? 1 : 0.62 + 0.3 * y + 0.08 * Math.sin(9 * y + 3 * Math.sin(5 * x));
  for (const { base, lightness, waves } of RIDGES) {
    // The waves count by 1, 1/4 and 1/9, so the faster ones only roughen the ridge. Nearer ridges
    // come later in the list and overwrite the light of those behind.
    const height = waves.reduce((sum, wave, at) => sum + Math.sin(wave * (x + base) * 3) / (at + 1) ** 2, 0);
    const depth = y - base + 0.07 * height;
    // Mist lies in the valleys.
    if (depth > 0) light = lightness + Math.min(0.16, depth * 0.9);
  }
  return Math.min(1, light);
}

export const photo: SampleDesign = {
  title: 'Photo',
  mode: 'LASER_PLANE',
  settings: { pathPlanning: 'auto' },
  items: [
    {
      element: picture(
        'landscape',
        { x: 20, y: 20, width: 72, height: 54 },
        { pixelsPerMm: 8, lightness: landscape },
      ),
      processingType: 'BITMAP_ENGRAVING',
      params: {
        ...{ power: 60, powerMinMaxRange: [2, 60], speed: 200, repeat: 1, processingLightSource: 'blue' },
        ...{ bitmapMode: 'grayscale', bitmapEngraveMode: 'dot', dpi: 127 },
      },
    },
  ],
};
