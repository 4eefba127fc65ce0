import { ownEntry } from '@/common/records';
import type { ValueOf } from '@/common/value-set';
import { UvSku } from './hardware';
import type { GlossType } from './print-parameters';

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

/** Only printers with two UV heads have the fluorescent inks. All others print gloss instead. */
export const printableInks = (inks: readonly string[], sku: unknown): string[] =>
  inks.map((ink) => (sku !== UvSku.DOUBLE_UV && (ink === 'VR' || ink === 'VY') ? 'V' : ink));

/** The layers as one text, as projects write them. */
export const inkModeText = (inks: readonly string[]): string =>
  inks.map((ink) => (ink === 'VR' ? 'Vr' : ink === 'VY' ? 'Vy' : ink)).join('');

export function inksWithGloss(inks: readonly string[], gloss: GlossType | undefined): string[] {
  const fluorescent = { fluorescentYellow: 'VY', fluorescentRed: 'VR' }[String(gloss)];
  return fluorescent ? inks.map((ink) => (ink === 'V' ? fluorescent : ink)) : [...inks];
}

export const whiteInks: readonly string[] = ['W', 'SW', 'HW'];
/** How far white ink ends before an element's edge, in mm. */
export const DEFAULT_WHITE_SHRINK = 0.05;
