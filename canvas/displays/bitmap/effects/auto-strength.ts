import { ImageEnhancePresets } from './enhance-presets';
import { grayChannel, levelClear, type PixelImage, setGray } from './pixel-image';
import { smoothChannel } from './smooth-channel';

/** The material and the laser that the picture is meant for. */
export interface EngravingTarget {
  materialType?: string;
  laserType?: string;
  materialColor?: string;
}

export interface AutoStrength extends EngravingTarget {
  /** Without a value, it is chosen by the picture's brightness. */
  gamma?: number;
}

const GAMMA_RANGE = [0.1, 3] as const;
const LARGE_DETAIL = 40;

type Changes = Record<string, number | { gamma: number } | undefined>;

/** Prepares a photo for engraving, in grey, with more contrast and clearer details. Returns the gamma that was used. */
export function applyAutoStrength(image: PixelImage, { gamma, ...target }: AutoStrength): number {
  const { data, width, height, reduction = 1 } = image;
  const { contrast, clarity, usm, baseGamma } = paramsFor(target);
  const gray = grayChannel(image);
  levelClear(gray, image);
  const usedGamma = gamma ?? gammaFor(gray, baseGamma);
  for (let at = 0; at < gray.length; at++) {
    gray[at] = 255 * spreadTone(gray[at]! / 255, contrast / 100) ** (1 / usedGamma);
  }
  liftDetails(gray, width, height, { radius: LARGE_DETAIL * reduction, amount: clarity, threshold: 0 });
  liftDetails(gray, width, height, { ...usm, radius: usm.radius * reduction });
  const isInverted = ImageEnhancePresets.dark_material_invert && target.materialColor === 'dark';
  for (let pixel = 0; pixel < gray.length; pixel++) {
    setGray(data, 4 * pixel, isInverted ? 255 - gray[pixel]! : gray[pixel]!);
  }
  return usedGamma;
}

/**
 * Less contrast moves only the tones between black and white nearer to the middle. White has to stay white, or a laser would
 * burn the background.
 */
function spreadTone(tone: number, contrast: number): number {
  if (contrast < 1) return tone + (1 - contrast) * (0.5 - tone) * 4 * tone * (1 - tone);
  return Math.min(1, Math.max(0, 0.5 + (tone - 0.5) * contrast));
}

/** The darker the picture, the larger the gamma, which moves the mean brightness nearer to the middle. */
function gammaFor(gray: Float32Array, baseGamma: number): number {
  const mean = gray.reduce((sum, value) => sum + value, 0) / gray.length / 255;
  const toMiddle = mean > 0 && mean < 1 ? Math.log(mean) / Math.log(0.5) : 1;
  return Math.min(GAMMA_RANGE[1], Math.max(GAMMA_RANGE[0], (baseGamma + toMiddle) / 2));
}

function paramsFor({ materialType = '', laserType = '' }: EngravingTarget) {
  const { image_type_adjustments, material_adjustments, laser_adjustments } = ImageEnhancePresets;
  const { photo } = image_type_adjustments;
  const material = (material_adjustments as Record<string, Changes>)[materialType];
  const changes = [material, (laser_adjustments as Record<string, Changes>)[laserType]];
  const added = (name: string) =>
    changes.reduce((sum, change) => sum + Number(change?.[`${name}_add`] ?? 0), 0);
  return {
    contrast: photo.contrast + added('contrast'),
    clarity: photo.clarity + added('clarity'),
    usm: {
      amount: photo.usm.amount + added('usm_amount'),
      radius: photo.usm.radius + added('usm_radius'),
      threshold: photo.usm.threshold + added('usm_threshold'),
    },
    baseGamma: (material?.photo as { gamma: number } | undefined)?.gamma ?? photo.gamma,
  };
}

function liftDetails(
  gray: Float32Array,
  width: number,
  height: number,
  { radius, amount, threshold }: { radius: number; amount: number; threshold: number },
): void {
  const soft = gray.slice();
  smoothChannel(soft, width, height, radius);
  for (let at = 0; at < gray.length; at++) {
    const difference = gray[at]! - soft[at]!;
    if (Math.abs(difference) <= threshold) continue;
    gray[at] = Math.min(255, Math.max(0, gray[at]! + (amount * difference) / 100));
  }
}
