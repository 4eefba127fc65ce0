import { uuid } from '@/common/ids';
import { createTaggedLogger } from '@/common/log';
import { degToRad } from '../geometry/points';
import type { Point } from '../geometry/types';
import type { DisplayPatch } from '../vocab/display-json';
import { DisplayType } from '../vocab/display-types';
import type { FontData } from './font-data';
import { converStyleToSubFamily, splitFontFamily } from './font-names';
import { splitTextToLines } from './graphemes';
import type { TextStyle } from './text-style';
import { mmToPT, REFERENCE_FONT_SIZE } from './units';

const log = createTaggedLogger('[text]');

/** What a text shows while it waits for its font: its earlier state. */
export interface ShownText {
  text: string;
  fontData: FontData;
}

/** The fields of a text's record in addition to the common ones. */
export type TextPatch = DisplayPatch & {
  text?: string;
  style?: Partial<TextStyle>;
  fontData?: FontData | null;
  shown?: ShownText;
  charJSONs?: DisplayPatch[];
};

/** The style in older designs, where a text was a single block. */
interface OldTextStyle {
  lineSize: number;
  fontFamily: string;
  fontWeight?: number | string;
  fontStyle?: string;
}

type OldTextRecord = DisplayPatch & { text: string; height: number; style: OldTextStyle };

export function isTextNeededAdapt(record: DisplayPatch): boolean {
  const style = record.style as object | undefined;
  return record.type === DisplayType.TEXT && !!style && 'lineSize' in style;
}

/** The part of a line's height that its signs take. */
const SIGNS_OF_LINE = 0.8;

export function adaptMText(record: OldTextRecord): TextPatch {
  const { lineSize, fontWeight, fontStyle, fontFamily: fullName, ...style } = record.style;
  const { fontFamily, fontSubfamily } = splitFontFamily(fullName);
  const { height: blockHeight, angle = 0, x = 0, y = 0, text, scale } = record;
  const height = SIGNS_OF_LINE * blockHeight;
  const shift = blockHeight - height;
  const fontSize = mmToPT(height / splitTextToLines(text).length);
  // Today a text's size follows from its scale. Only how far it is stretched and mirrored is taken from the old one.
  const factor = fontSize / REFERENCE_FONT_SIZE / Math.abs(scale?.y ?? 1);
  return {
    ...record,
    height,
    x: x - shift * Math.sin(degToRad(angle)),
    y: y + shift * Math.cos(degToRad(angle)),
    scale: scale && { x: factor * scale.x, y: factor * scale.y },
    style: {
      ...style,
      fontSize,
      fontFamily,
      fontSubfamily: fontSubfamily || converStyleToSubFamily(fontWeight, fontStyle),
      letterSpacing: 0,
      leading: 0,
    },
  };
}

export function converHeightToFontSize(height: number, scale: Point): { fontSize: number; scale: Point } {
  return { fontSize: height * scale.y, scale: { x: scale.x / scale.y, y: 1 } };
}

export function detectSupportTextToPath({ fontData, charJSONs }: TextPatch): boolean {
  return !!fontData && !!charJSONs;
}

/** The fields that signs take over from their text. */
const TEXT_FIELDS = [
  'isFill',
  'lockRatio',
  'isClosePath',
  'zOrder',
  'lineColor',
  'fillColor',
  'groupTag',
  'layerTag',
  'layerColor',
  'visible',
] as const;

/** Converts a text's signs to paths of one group. Changes their records in place. */
export function convertTextJSONToPathJSONs(record: TextPatch): DisplayPatch[] {
  const { text, fontData, charJSONs } = record;
  if (!text || !fontData || !charJSONs) {
    log.warn('can not covert textJSON with an empty text, fontData or charJSONs');
    return [];
  }
  const source: DisplayPatch = { ...record, groupTag: record.groupTag || `g-${uuid()}` };
  const shared = Object.fromEntries(TEXT_FIELDS.map((field) => [field, source[field]]));
  return charJSONs.map((glyph) => Object.assign(glyph, shared, { sourceId: record.id }));
}
