import { nameSet, type ValueOf } from '@/common/value-set';

/** What is kept of colours that the ink can't show. */
export const RenderingIntent = nameSet(
  'PERCEPTION',
  'REL_COLORIMETRIC',
  'ABS_COLORIMETRIC',
  // The printers' own spelling.
  'STATURATION',
);
export type RenderingIntent = ValueOf<typeof RenderingIntent>;

/** Where white ink lies under the colours. */
export const WhiteInkLayer = { fill: 'fill', color: 'color', full: 'full', w1: 'w1', none: 'none' } as const;
export type WhiteInkLayer = ValueOf<typeof WhiteInkLayer>;

/** Whose print parameters are in force. */
export const ParamTemplate = { NORMAL: 'official', CUSTOM: 'customize' } as const;
export type ParamTemplate = ValueOf<typeof ParamTemplate>;
