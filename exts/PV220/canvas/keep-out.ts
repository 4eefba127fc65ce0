/** On the canvas, in mm. */
export type Area = readonly [x: number, y: number, width: number, height: number];

/** How far each side reaches beyond the work area, in mm. Below 0 it ends inside of the area. */
export type KeepOutMargin = Partial<Record<'left' | 'right' | 'top' | 'bottom', number>>;

export interface KeepOutLayout {
  worldWidth: number;
  worldHeight: number;
  worldRect: Area;
  fullRect: Area;
  /** The area that can be printed on. */
  processRect: Area;
  keepOutMargin: Required<KeepOutMargin>;
  /** "top"; with any other value, an attachment lies along the side. */
  orientation: string;
}

export function computeKeepOutLayout(
  worldWidth: number,
  worldHeight: number,
  { left = 0, right = 0, top = 0, bottom = 0 }: KeepOutMargin = {},
  orientation = 'top',
): KeepOutLayout {
  const area = (pick: (margin: number, nothing: number) => number): Area => {
    // Subtracting from 0 avoids a -0.
    const [x, y] = [0 - pick(left, 0), 0 - pick(top, 0)];
    return [x, y, worldWidth + pick(right, 0) - x, worldHeight + pick(bottom, 0) - y];
  };
  return {
    ...{ worldWidth, worldHeight, orientation },
    keepOutMargin: { left, right, top, bottom },
    worldRect: [0, 0, worldWidth, worldHeight],
    fullRect: area(Math.max),
    processRect: area(Math.min),
  };
}

/** How dark the strips are. */
export const KEEP_OUT_ALPHA = 0.4;

/** The strips around what can be printed on: above, below, left and right of it. */
export function keepOutStrips({ fullRect, processRect }: KeepOutLayout): Area[] {
  const [x, y, width, height] = fullRect;
  const [innerX, innerY, innerWidth, innerHeight] = processRect;
  const [innerRight, innerBottom] = [innerX + innerWidth, innerY + innerHeight];
  const strips: Area[] = [
    [x, y, width, innerY - y],
    [x, innerBottom, width, y + height - innerBottom],
    [x, innerY, innerX - x, innerHeight],
    [innerRight, innerY, x + width - innerRight, innerHeight],
  ];
  return strips.filter(([, , stripWidth, stripHeight]) => stripWidth > 0 && stripHeight > 0);
}

const HATCH_STEP = 7;

/** Lines along the whole area's diagonal, cut off at the strip's edges, as path data. */
export function hatch([x, y, width, height]: Area, [left, top, stripWidth, stripHeight]: Area): string {
  const rise = height / width;
  const reach = Math.ceil(Math.hypot(width, height) / HATCH_STEP) * 2;
  const lines: string[] = [];
  for (let step = -reach; step <= reach; step++) {
    const start = y + step * HATCH_STEP;
    const xAt = (lineY: number) => x + width - (lineY - start) / rise;
    const from = Math.max(left, xAt(top + stripHeight));
    const to = Math.min(left + stripWidth, xAt(top));
    const yAt = (lineX: number) => start + rise * (x + width - lineX);
    if (to > from) lines.push(`M${to} ${yAt(to)}L${from} ${yAt(from)}`);
  }
  return lines.join('');
}
