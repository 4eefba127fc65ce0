import { ownEntry } from '@/common/records';
import type { ValueOf } from '@/common/value-set';
import { UvSku } from './hardware';
import { GlossType } from './print-parameters';

export const FluorInkMode = {
  VR: 'Vr',
  VY: 'Vy',
  C_VR: 'CVr',
  C_VY: 'CVy',
  WC_VR: 'WCVr',
  WC_VY: 'WCVy',
  VR_CW: 'VrCW',
  VY_CW: 'VyCW',
} as const;
export type FluorInkMode = ValueOf<typeof FluorInkMode>;

const layers: Readonly<Record<FluorInkMode, readonly string[]>> = {
  Vr: ['VR'],
  Vy: ['VY'],
  CVr: ['C', 'VR'],
  CVy: ['C', 'VY'],
  WCVr: ['W', 'C', 'VR'],
  WCVy: ['W', 'C', 'VY'],
  VrCW: ['VR', 'C', 'W'],
  VyCW: ['VY', 'C', 'W'],
};

/** The layers of a mode with fluorescent ink, from the bottom. */
export const fluorInkLayers = (mode: unknown): string[] => [...(ownEntry(layers, String(mode)) ?? layers.Vr)];

const usualInks: Readonly<Record<string, string>> = { VR: 'V', VY: 'V', SW: 'W', HW: 'W' };

/** Only printers with two UV heads have fluorescent gloss, and soft and hard white. All others print the usual ones. */
export const printableInks = (inks: readonly string[], sku: unknown): string[] =>
  inks.map((ink) => (sku === UvSku.DOUBLE_UV ? ink : (ownEntry(usualInks, ink) ?? ink)));

/** The layers as one text, as projects write them. */
export const inkModeText = (inks: readonly string[]): string =>
  inks.map((ink) => (ink === 'VR' ? 'Vr' : ink === 'VY' ? 'Vy' : ink)).join('');

const fluorescentInks: Readonly<Record<string, string>> = {
  [GlossType.FLUORESCENT_YELLOW]: 'VY',
  [GlossType.FLUORESCENT_RED]: 'VR',
};

export function inksWithGloss(inks: readonly string[], gloss: string | undefined): string[] {
  const fluorescent = ownEntry(fluorescentInks, String(gloss));
  return fluorescent ? inks.map((ink) => (ink === 'V' ? fluorescent : ink)) : [...inks];
}

export const whiteInks: readonly string[] = ['W', 'SW', 'HW'];
/** How far white ink ends before an element's edge, in mm. */
export const DEFAULT_WHITE_SHRINK = 0.05;
