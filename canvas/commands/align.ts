import type { CanvasContext, CanvasView } from '../core/canvas-context';
import type { Display } from '../displays/display';
import type { Transformed } from '../displays/display-tree';
import type { Rect } from '../geometry/types';
import { selectionUnits, type Unit } from '../selection/units';
import { AlignType } from '../vocab/tools';
import { computeAlignTargets } from './align-targets';

export interface AlignOptions {
  type: AlignType;
  /** Displays, and lists of displays that are aligned as one item. */
  group: readonly Unit[];
  /** In screen pixels, as all boxes here. */
  groupBounds: Rect;
  viewport: CanvasView;
  /** Measures an item whose box can't be computed in the usual way. */
  cusCalcGroupBounds?(item: Unit): Rect | undefined;
  withShiftKey?: boolean;
  isFrameSelectMode?: boolean;
}

/** Also aligns nodes of a path, which are no displays of the design. */
export const alignCommand = {
  /** Returns whether anything has moved. A single item is aligned in the work area. */
  execute(options: AlignOptions): boolean {
    const { type, group, groupBounds, viewport, cusCalcGroupBounds } = options;
    const items = group.map((item) => {
      const displays = [item].flat();
      const box = cusCalcGroupBounds?.(item) ?? viewport.getGroupBounds(displays);
      return { displays, box, zOrder: displays[0]!.zOrder };
    });
    const { x: left, y: top, zoom, worldWidth, worldHeight } = viewport;
    const area = { x: left, y: top, width: zoom * worldWidth, height: zoom * worldHeight };
    const toLast = options.withShiftKey && !options.isFrameSelectMode;
    const targets = computeAlignTargets(items, type, items.length === 1 ? area : groupBounds, { toLast });
    let hasMoved = false;
    for (const [index, { x, y }] of targets.entries()) {
      const { box, displays } = items[index]!;
      const dx = x === undefined ? 0 : (x - box.x) / zoom;
      const dy = y === undefined ? 0 : (y - box.y) / zoom;
      if (dx === 0 && dy === 0) continue;
      hasMoved = true;
      for (const display of displays) moveBy(display, viewport, dx, dy);
    }
    return hasMoved;
  },
};

function moveBy(display: Display, view: CanvasView, dx: number, dy: number): void {
  const { x, y } = display.getPointToRelativeElement(view);
  display.placeAt({ x: x + dx, y: y + dy }, view);
}

/** Aligns the selection. Each of its groups counts as one item. */
export function alignSelection(context: CanvasContext, type: AlignType): void {
  const { changes, modes, selection, view } = context;
  if (!Object.values(AlignType).includes(type)) return;
  const { curPlugin } = modes.curSubEditMode ?? {};
  if (curPlugin?.align) {
    curPlugin.align(type);
    return;
  }
  if (selection.displays.length === 0) return;
  changes.run({ displays: selection.displays, attributes: 'matrix', transform: 'matrix' }, () => {
    alignCommand.execute({
      type,
      group: selectionUnits(selection.displays, selection.groupTags),
      // Measured anew: the selection's own box is wider than a turned component looks, so each further tap would move
      // everything again.
      groupBounds: view.getGroupBounds([...selection.displays]),
      viewport: view,
      withShiftKey: selection.isPickedOneByOne,
    });
    for (const display of selection.displays as Transformed[]) display.transformCommit?.('translate');
    changes.step('matrix');
  });
  selection.isPickedOneByOne = false;
}
