import type { Pixels } from './png';

// The spot of the measuring light stands in the middle when the material lies in the focus.
const WIDTH = 3200;
const HEIGHT = 32;
const PIXELS_PER_MM = 10;
const BRIGHT = 200;
const RADIUS = 4;

/** `distance` lies between the focus and the material, in mm. */
export function drawSpot(distance: number): Pixels {
  const data = new Uint8Array(WIDTH * HEIGHT);
  const middle = Math.round(WIDTH / 2 + distance * PIXELS_PER_MM);
  for (let y = HEIGHT / 2 - RADIUS; y < HEIGHT / 2 + RADIUS; y++) {
    data.fill(255, y * WIDTH + middle - RADIUS, y * WIDTH + middle + RADIUS);
  }
  return { width: WIDTH, height: HEIGHT, channels: 1, data };
}

/** Answers the distance between focus and material. Undefined unless the picture shows exactly one spot. */
export function readSpot({ width, height, channels, data }: Pixels): number | undefined {
  const start = Math.floor(height / 2) * width * channels;
  const row = Array.from({ length: width }, (_, x) => data[start + x * channels]! > BRIGHT);
  const [left, right] = [row.indexOf(true), row.lastIndexOf(true) + 1];
  if (left < 0 || right - left > 4 * RADIUS) return undefined;
  return ((left + right) / 2 - width / 2) / PIXELS_PER_MM;
}
