import { ownEntry } from '@/common/records';
import type { KnownPrintSettings } from './print-settings';

const volumeModes: Readonly<Record<string, number>> = {
  uniform: 0,
  free: 1,
  intelligent: 1,
  professional: 2,
};

const modeOf = (name: string) => ownEntry(volumeModes, name) ?? 0;

/** The grey levels for which the user sets the white ink. */
const CURVE_LEVELS = [0, 51, 102, 153, 204, 230, 255];

/** How much ink each colour and each tone gets, for printers that tell them apart. */
export function inkVolume(settings: KnownPrintSettings): object {
  const { colorInkMode, whiteInkMode, colorC, colorM, colorY, colorK, whiteInkCurvePoints } = settings;
  return {
    whiteInkVolumeMode: modeOf(whiteInkMode),
    colorInkVolumeMode: modeOf(colorInkMode),
    ...(colorInkMode === 'free' && { colorCMYK: [colorC, colorM, colorY, colorK] }),
    ...(whiteInkMode === 'intelligent' && { whiteInkParamsList: whiteByTone(settings) }),
    ...(whiteInkMode === 'professional' &&
      Array.isArray(whiteInkCurvePoints) && {
        whiteInkParamsList: CURVE_LEVELS.map((level, at) => [level, toFactor(whiteInkCurvePoints[at])]),
        inkInterpolation: 'hermite',
      }),
  };
}

function whiteByTone({ whiteShadow, whiteCentral, whiteBright }: KnownPrintSettings): number[][] {
  return [
    [0, whiteShadow],
    [85, whiteShadow],
    [170, whiteCentral],
    [255, whiteBright],
  ];
}

/** JSON has no undefined, so a missing point becomes null. */
const toFactor = (percent?: number) => (percent === undefined ? null : Math.round(percent) / 100);
