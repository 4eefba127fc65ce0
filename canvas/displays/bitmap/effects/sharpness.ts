/*
 * Takes the lightness out of the image as a separate channel, blurs or sharpens that, and then
 * fits the colours to the result. Colour differences are not filtered themselves, only rescaled to
 * the new lightness.
 */
import { gaussianBlurChannel, unsharpMaskChannel } from './channel-blur';
import { levelClear, type PixelEffect, type PixelImage } from './pixel-image';

const NEUTRAL = 50;
const SHARPENING = 60;

/** Blurs below 50, sharpens above. */
export const applySharpness: PixelEffect<number> = (image, value) => {
  const { data, width, height, reduction = 1 } = image;
  // Returns early because even an unchanged channel would alter pixels: the lightness is rounded
  // down.
  if (value === NEUTRAL) return;
  const lightness = new Float32Array(width * height);
  for (let pixel = 0; pixel < lightness.length; pixel++) {
    const at = 4 * pixel;
    lightness[pixel] = Math.floor(
      (Math.max(data[at]!, data[at + 1]!, data[at + 2]!) +
        Math.min(data[at]!, data[at + 1]!, data[at + 2]!)) /
        2,
    );
  }
  levelClear(lightness, image);
  // In a small copy the same distance covers fewer pixels.
  const reach = (radius: number) => (reduction === 1 ? radius : Math.max(1, radius * reduction));
  if (value < NEUTRAL) {
    // A value of 30 gives 10, or 2.5 in a copy of a quarter of the width.
    const softness = reach((NEUTRAL - value) / 2);
    gaussianBlurChannel(lightness, width, height, softness, Math.sqrt(softness));
  } else {
    unsharpMaskChannel(lightness, width, height, reach(value - NEUTRAL), 0, SHARPENING);
  }
  setLightness(image, lightness);
};

/** Changes the lightness only. Hue and saturation stay. */
function setLightness({ data }: PixelImage, lightness: Float32Array): void {
  const room = (gray: number) => Math.min(gray, 255 - gray);
  for (let at = 0; at < data.length; at += 4) {
    const max = Math.max(data[at]!, data[at + 1]!, data[at + 2]!);
    const min = Math.min(data[at]!, data[at + 1]!, data[at + 2]!);
    const before = (max + min) / 2;
    // Beyond 0 to 255 the room would turn negative and flip the colours around the grey.
    const after = Math.min(255, Math.max(0, lightness[at / 4]!));
    // Saturation is the colour range relative to this room, so both must scale alike. Channels 200
    // and 100 raised from lightness 150 to 200 shrink by 55 / 105, to about 226 and 174. Greys are
    // left out, as black and white have no room to divide by.
    const change = max === min ? 0 : room(after) / room(before);
    for (let channel = at; channel < at + 3; channel++) {
      data[channel] = after + (data[channel]! - before) * change;
    }
  }
}
