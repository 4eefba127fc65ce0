import type { LaserInfo } from '@/ext-framework/contract/laser-info';

/** How a model's brightness relates to the percentage that pages show. */
export type LightMapping = 'offset' | 'linear';

/** Below this brightness the light is off. */
const DARKEST = 20;
const BRIGHTEST = 255;
const STEP = (BRIGHTEST - DARKEST) / 99;

/** Converts between the machine's brightness and percent. */
export function convertingLight(
  value: unknown,
  fromDevice: boolean,
  mapping: LightMapping = 'offset',
): number {
  const light = Number(value);
  if (mapping === 'linear') {
    return Math.round(fromDevice ? (light / BRIGHTEST) * 100 || 0 : (light / 100) * BRIGHTEST);
  }
  if (light === 0) return 0;
  return Math.round(fromDevice ? (light - DARKEST) / STEP + 1 : (light - 1) * STEP + DARKEST);
}

/**
 * Converts the lights of a machine's configuration to percent, in place. If there is a back light, `fillLight` is that one.
 */
export function convertLightFromeConfig<T extends LaserInfo>(config: T, mapping?: LightMapping): T {
  const info: LaserInfo = config;
  const { fillLightBrightness, fillLightBrightFront, fillLightBrightBack } = info;
  const toPercent = (value: unknown) => convertingLight(value, true, mapping) || 0;
  if (fillLightBrightness != null) info.fillLight = toPercent(fillLightBrightness);
  if (fillLightBrightFront != null) info.fillLightBrightFront = toPercent(fillLightBrightFront);
  if (fillLightBrightBack != null) {
    info.fillLight = toPercent(fillLightBrightBack);
    info.fillLightBrightBack = info.fillLight;
  }
  return config;
}
