import { createTaggedLogger } from '@/common/log';
import type { CanvasView } from '../core/canvas-context';
import { byOrder } from '../core/display-order';
import type { Display } from '../displays/display';
import { calcObjsBounds } from '../displays/display-bounds';
import type { Transformed } from '../displays/display-tree';
import { applyWorldMatrixToAll } from '../displays/transforms';
import { matrixOf, scaling, translation } from '../geometry/matrix';
import { boundsToRect } from '../geometry/rects';
import type { Matrix, Point, Rect } from '../geometry/types';
import { indexByGroup } from '../selection/units';
import { DisplayType } from '../vocab/display-types';

const log = createTaggedLogger('[canvas]');

const PARTS: Record<string, number> = { center: 0.5, right: 1, bottom: 1 };

/** The point of a box that is named by two words, such as "left" and "top". */
export const anchorOf = ({ x, y, width, height }: Rect, across = '', down = ''): Point => ({
  x: x + (PARTS[across] ?? 0) * width,
  y: y + (PARTS[down] ?? 0) * height,
});

function apply(displays: readonly Transformed[], matrix: Matrix): void {
  applyWorldMatrixToAll([...displays], matrix);
  for (const display of displays) {
    display.transformUpdate?.();
    display.transformCommit?.('scale');
  }
}

export interface ScaleOptions {
  scale: Point;
  /** The point that stays in place: a point of the world, or one of the displays' box such as "left-top". */
  anchor?: string | Point;
  /** Scales strokes, too, by the smaller of the two factors. */
  scaleStroke?: boolean;
}

export function scaleDisplaysAboutAnchor(
  view: CanvasView,
  displays: readonly Display[],
  { scale, anchor = 'left-top', scaleStroke = false }: ScaleOptions,
): void {
  const box = () => {
    const drawn = boundsToRect(calcObjsBounds([...displays], { withStroke: true, relativeObj: view }));
    // A text without its font, or a picture that isn't loaded yet, has a place but no size.
    return Number.isFinite(drawn.x) ? drawn : view.getGroupBounds([...displays], true);
  };
  const { x, y } = view.toScreen(typeof anchor === 'string' ? anchorOf(box(), ...anchor.split('-')) : anchor);
  apply(displays, matrixOf(translation(-x, -y), scaling(scale.x, scale.y), translation(x, y)));
  const factor = Math.min(scale.x, scale.y);
  if (!scaleStroke || !(factor > 0 && Number.isFinite(factor))) return;
  for (const display of displays) {
    const width = display.displayStyle?.stroke?.width;
    if (width !== undefined) display.parseJSON({ stroke: { width: width * factor } });
  }
}

export interface FitOptions {
  align?: string;
  verticalAlign?: string;
  /** "both", "shrink", "grow" or "none". */
  scaling?: string;
  /** Moves the members of a group one by one. */
  separate?: boolean;
  /** Which display is the box: the topmost or the lowest. */
  container?: 'last' | 'first';
}

/** Fits each display or group into a rectangle, which is one of the displays. Returns those that were fitted. */
export function fitWithinBox(
  view: CanvasView,
  displays: readonly Display[],
  options: FitOptions = {},
): Display[] {
  const { align = 'center', verticalAlign = 'center', scaling: mode = 'shrink', separate = false } = options;
  const others = [...displays].sort(byOrder);
  const container = options.container === 'first' ? others.shift() : others.pop();
  if (container?.type !== DisplayType.RECT) {
    log.warn('The container object must be a rectangle');
    return [];
  }
  const target = view.getGroupBounds([container]);
  const to = anchorOf(target, align, verticalAlign);
  for (const unit of separate ? others.map((display) => [display]) : indexByGroup(others).values()) {
    const box = view.getGroupBounds(unit);
    const from = anchorOf(box, align, verticalAlign);
    const isLarger = box.width > target.width || box.height > target.height;
    const isSmaller = box.width < target.width || box.height < target.height;
    const isScaled = mode === 'both' || (mode === 'shrink' && isLarger) || (mode === 'grow' && isSmaller);
    const fit = Math.min(target.width / box.width, target.height / box.height);
    const factor = isScaled && Number.isFinite(fit) ? fit : 1;
    apply(unit, matrixOf(translation(-from.x, -from.y), scaling(factor), translation(to.x, to.y)));
  }
  return others;
}
