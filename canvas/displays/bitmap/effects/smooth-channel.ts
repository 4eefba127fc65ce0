/*
 * Averages along all rows and then all columns, three times over, with a sliding sum that gains
 * and loses at most one value per step.
 */
import type { Channel } from './channel-blur';

/** Blurs in place. Three running means come close to a Gaussian blur, and their time doesn't depend on the radius. */
export function smoothChannel(channel: Channel, width: number, height: number, radius: number): void {
  const reach = Math.max(1, Math.round(radius / 2));
  // Holds the old values of one row or column while the channel is overwritten, so it must fit the
  // longer side.
  const line = new Float32Array(Math.max(width, height));
  for (let round = 0; round < 3; round++) {
    for (let y = 0; y < height; y++) meanAlong(channel, y * width, 1, width, reach, line);
    for (let x = 0; x < width; x++) meanAlong(channel, x, width, height, reach, line);
  }
}

function meanAlong(
  channel: Channel,
  start: number,
  step: number,
  length: number,
  reach: number,
  line: Float32Array,
): void {
  for (let at = 0; at < length; at++) line[at] = channel[start + at * step]!;
  let sum = 0;
  let count = 0;
  // Fills the window except for its last value, which the first step below adds.
  for (let at = 0; at < Math.min(reach, length); at++) {
    sum += line[at]!;
    count++;
  }
  for (let at = 0; at < length; at++) {
    if (at + reach < length) {
      sum += line[at + reach]!;
      count++;
    }
    // With a reach of 2, position 3 drops value 0 and covers 1 to 5. Near the ends the window is
    // shorter, and count keeps the mean right.
    if (at - reach > 0) {
      sum -= line[at - reach - 1]!;
      count--;
    }
    channel[start + at * step] = sum / count;
  }
}
