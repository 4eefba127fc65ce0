/*
 * Connects each effect name to the function that carries it out and to the type of its value.
 * Callers describe their edits as a list of operations, which is worked through in order on one
 * image, so each effect sees the pixels left by those before it. The order therefore changes the
 * result.
 */
import { type AutoStrength, applyAutoStrength } from './auto-strength';
import { applyBrightness } from './brightness';
import { applyComic } from './comic';
import { applyContrast } from './contrast';
import { applyEmboss } from './emboss';
import { applyGrayRange } from './gray-range';
import { applyHalftone, type HalftoneOptions } from './halftone';
import { invertColors } from './invert';
import type { PixelImage } from './pixel-image';
import { applySaturation } from './saturation';
import { applySharpness } from './sharpness';
import { clearSimilarRegion } from './similar-region';
import { applySketch } from './sketch';
import { applyTemperature } from './temperature';
import { applyThreshold } from './threshold';
import { applyTone } from './tone';

/** The value that each effect takes. */
export interface EffectValues {
  autoStrength: AutoStrength;
  grayValue: readonly [low: number, high: number];
  colorInverted: true;
  sharpness: number;
  brightness: number;
  contrast: number;
  saturation: number;
  temperature: number;
  tone: number;
  comic: string;
  halftone: HalftoneOptions;
  sketch: { strength?: number };
  binary: { threshold?: number };
  emboss: { strength?: number };
  clearSimilar: { x: number; y: number; tolerance: number };
}

export type EffectName = keyof EffectValues;

/** Only the automatic strength returns something: the gamma that it has chosen. */
export const imageEffectTable: {
  /**
   * The unknown result lets functions that return nothing and the one that returns a number share
   * a table.
   */
  [Name in EffectName]: (image: PixelImage, value: EffectValues[Name]) => unknown;
} = {
  autoStrength: applyAutoStrength,
  grayValue: applyGrayRange,
  colorInverted: invertColors,
  sharpness: applySharpness,
  brightness: applyBrightness,
  contrast: applyContrast,
  saturation: applySaturation,
  temperature: applyTemperature,
  tone: applyTone,
  comic: applyComic,
  halftone: applyHalftone,
  sketch: applySketch,
  binary: applyThreshold,
  emboss: applyEmboss,
  // The seed must be whole pixel coordinates inside the given image, since it is turned directly
  // into an array index.
  clearSimilar: (image, { x, y, tolerance }) => clearSimilarRegion(image, x, y, tolerance),
};

/**
 * A union of one name and value pair per effect, so a name can't be combined with the value of
 * another effect.
 */
export type ImageOperation = { [Name in EffectName]: { name: Name; value: EffectValues[Name] } }[EffectName];

/** Runs the operations one after the other and changes the image itself. */
export function runImageOperations(
  image: PixelImage,
  operations: readonly ImageOperation[],
): { gamma?: number } {
  let gamma: number | undefined;
  for (const { name, value } of operations) {
    // TypeScript can't see that name and value belong together once they are taken apart. The cast
    // relies on ImageOperation for that.
    const effect = imageEffectTable[name] as (image: PixelImage, value: unknown) => unknown;
    const answer = effect(image, value);
    if (typeof answer === 'number') gamma = answer;
  }
  // Undefined if no operation gave a number, which LiveEffects uses to fall back to the gamma of
  // its earlier run. With several numbers the last one counts.
  return { gamma };
}
