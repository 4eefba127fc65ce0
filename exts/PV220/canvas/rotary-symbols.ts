import type { KeepOutLayout } from './keep-out';

// The object in the rotary attachment, seen along its axis. The symbols are drawn in a box of this size.

export const SYMBOL_BOX = 24;

const ROUND = 'M5 12a7 7 0 1 1 14 0a7 7 0 1 1 -14 0Z';
const HOLLOW = 'M7 12a5 5 0 1 0 10 0a5 5 0 1 0 -10 0Z';
const EDGED = 'M8.500 5H15.500L19 12L15.500 19H8.500L5 12Z';
const HANDLE = 'M10 1.500H14V5.500H10Z';

/** By the kind of object. */
const outlines: Readonly<Record<string, string>> = {
  cylinder: ROUND,
  'circular-platform': ROUND + HOLLOW,
  other: EDGED,
};
const WITH_HANDLE = '-handle';

export interface BearingSymbol {
  dPath: string;
  /** Degrees. */
  turn: number;
}

/** From the first quarter of the object to the third. An object without a handle looks the same from all sides. */
export function bearingSymbols(modelingType = 'cylinder'): (BearingSymbol | undefined)[] {
  const hasHandle = modelingType.endsWith(WITH_HANDLE);
  const { [modelingType.replace(WITH_HANDLE, '')]: outline = ROUND } = outlines;
  if (!hasHandle) return [undefined, { dPath: outline, turn: 0 }, undefined];
  return [-90, 0, 90].map((turn) => ({ dPath: outline + HANDLE, turn }));
}

// Texts beside the object. The code that shows the canvas draws them.

export interface RotaryLabels {
  degreeTopLabel?: string;
  degreeTopHalfLabel?: string;
  degreeCenterLabel?: string;
  degreeBottomHalfLabel?: string;
  degreeBottomLabel?: string;
  keepOutLabel?: string;
  /** In pixels. */
  degreeLabelFontSize?: number;
  keepOutLabelFontSize?: number;
}

export interface LabelSpec {
  worldX: number;
  worldY: number;
  text: string;
  type: 'degree' | 'keepOut';
  anchor: 'topCenter' | 'leftMiddle' | 'center';
  fontSize: number;
  color: number;
  angle?: number;
}

export const DEGREE_LABEL_FONT_SIZE = 12;
const KEEP_OUT_LABEL_FONT_SIZE = 12;
/** The gap between object and label, in pixels. Beside the object it also holds the symbols. */
export const LABEL_GAP = { below: 6, beside: 36 } as const;
export const rotaryColors = { line: 0x8a90a0, middle: 0x3394ff } as const;

export function degreeLabels(layout: KeepOutLayout, labels: RotaryLabels, scale: number): LabelSpec[] {
  const [x, y, width, height] = layout.fullRect;
  const isTop = layout.orientation === 'top';
  const { degreeLabelFontSize: fontSize = DEGREE_LABEL_FONT_SIZE } = labels;
  const texts = [
    labels.degreeTopLabel,
    labels.degreeTopHalfLabel,
    labels.degreeCenterLabel,
    labels.degreeBottomHalfLabel,
    labels.degreeBottomLabel,
  ];
  return texts.flatMap((label = '', at) => {
    const text = label.trim();
    if (!text) return [];
    const share = at / 4;
    const place = isTop
      ? { worldX: x + width * (1 - share), worldY: y + height + LABEL_GAP.below / scale }
      : { worldX: x + width + LABEL_GAP.beside / scale, worldY: y + height * share };
    const anchor = isTop ? 'topCenter' : 'leftMiddle';
    const color = at === 2 ? rotaryColors.middle : rotaryColors.line;
    return [{ ...place, text, type: 'degree', anchor, fontSize, color } as const];
  });
}

/** One label on each strip that can't be printed on. */
export function keepOutLabels({ fullRect, processRect }: KeepOutLayout, labels: RotaryLabels): LabelSpec[] {
  const text = labels.keepOutLabel?.trim();
  if (!text) return [];
  const [x, y, width, height] = fullRect;
  const [innerX, innerY, innerWidth, innerHeight] = processRect;
  const [right, bottom] = [innerX + innerWidth, innerY + innerHeight];
  const [middleX, middleY] = [innerX + innerWidth / 2, innerY + innerHeight / 2];
  const strips = [
    { size: innerY - y, worldX: middleX, worldY: (y + innerY) / 2, angle: 0 },
    { size: y + height - bottom, worldX: middleX, worldY: (bottom + y + height) / 2, angle: 0 },
    { size: innerX - x, worldX: (x + innerX) / 2, worldY: middleY, angle: -90 },
    { size: x + width - right, worldX: (right + x + width) / 2, worldY: middleY, angle: 90 },
  ];
  const { keepOutLabelFontSize: fontSize = KEEP_OUT_LABEL_FONT_SIZE } = labels;
  const look = { text, type: 'keepOut', anchor: 'center', fontSize, color: 0xffffff } as const;
  return strips.filter(({ size }) => size > 0).map(({ size: _, ...place }) => ({ ...place, ...look }));
}
