import type { PixelEffect } from './pixel-image';

/** `value` is from -50 (2000 K, candlelight) to 50 (8000 K, blue sky). */
export const applyTemperature: PixelEffect<number> = ({ data }, value) => {
  const [red, green, blue] = blackBodyColor(2000 + (value + 50) * 60);
  for (let at = 0; at < data.length; at += 4) {
    data[at] = (data[at]! * red) / 255;
    data[at + 1] = (data[at + 1]! * green) / 255;
    data[at + 2] = (data[at + 2]! * blue) / 255;
  }
};

/** An approximation of the CIE colours of glowing bodies, valid between 1000 and 40000 K. */
function blackBodyColor(kelvin: number): [number, number, number] {
  const heat = kelvin / 100;
  const red = heat <= 66 ? 255 : 329.698727446 * (heat - 60) ** -0.1332047592;
  const green =
    heat <= 66
      ? 99.4708025861 * Math.log(heat) - 161.1195681661
      : 288.1221695283 * (heat - 60) ** -0.0755148492;
  const blue = heat >= 66 ? 255 : heat <= 19 ? 0 : 138.5177312231 * Math.log(heat - 10) - 305.0447927307;
  return [red, green, blue].map((value) => Math.min(255, Math.max(0, value))) as [number, number, number];
}
