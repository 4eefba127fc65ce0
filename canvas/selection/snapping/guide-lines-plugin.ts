/*
 * Finds the lines near a moving box, corrects its offset so that it lands on them, and draws the
 * matches. `begin` has to run first in each move: it collects the lines once, and every later
 * `snap` only searches that stored list. Boxes, lines and offsets are in world coordinates and are
 * converted to the screen just for drawing. `end` wipes the drawing but keeps the lines until the
 * next `begin` replaces them.
 */
import { type Container, Graphics } from 'pixi.js';
import type { CanvasContext } from '../../core/canvas-context';
import type { CanvasPlugin } from '../../core/canvas-plugin';
import type { ChannelMessage } from '../../core/channels';
import type { Display } from '../../displays/display';
import type { OrientedBounds } from '../../geometry/oriented-bounds';
import { pointsBounds } from '../../geometry/rects';
import type { Bounds, Point } from '../../geometry/types';
import { worldBoundsOf } from '../world-bounds';
import { nearestSnap, type Snap, type SnapLines, snapLinesOf } from './snap-lines';

export const GUIDE_LINES = 'GuideLinePlugin';

/** In screen pixels. */
const REACH = 5;
/** With more neighbours there would be lines everywhere. */
const MOST_NEIGHBOURS = 150;
const COLOR = 0xff4d6d;

/** Snaps a moved selection to the edges and centres of its neighbours and of the work area, and shows the lines. */
export class GuideLinesPlugin implements CanvasPlugin {
  readonly name = GUIDE_LINES;
  readonly type = 'build-in';
  private readonly graphics = new Graphics({ eventMode: 'none', zIndex: 2 });
  /** Additional displays from other plugins, which don't belong to the design. */
  private readonly extraTargets = new Set<Display>();
  /**
   * Read only in `begin`, so a switch during a move takes effect at the next one.
   */
  private isEnabled = true;
  private lines: SnapLines = { x: [], y: [] };

  constructor(private readonly context: CanvasContext) {}

  getDisplayObject(): Container {
    return this.graphics;
  }

  onMessage({ eventName, data }: ChannelMessage): void {
    // Only an explicit `false` switches it off. A message without data switches it on.
    if (eventName === 'TOGGLE_GUIDE_LINE_ENABLED') this.isEnabled = data !== false;
    else if (eventName === 'ADD_EXTRA_COMPARE_TARGET') {
      for (const display of data as Display[]) this.extraTargets.add(display);
    } else if (eventName === 'REMOVE_EXTRA_COMPARE_TARGET') {
      for (const display of data as Display[]) this.extraTargets.delete(display);
    } else if (eventName === 'CLEAR_LINE') this.end();
  }

  /** Called before the selection moves. All other displays and the given points are its neighbours. */
  begin(points: readonly Point[] = []): void {
    // Without lines `nearestSnap` finds nothing, so `snap` returns the offset unchanged and draws
    // nothing.
    this.lines = this.isEnabled ? snapLinesOf(this.targets(points)) : { x: [], y: [] };
  }

  private targets(points: readonly Point[]): Bounds[] {
    const { view } = this.context;
    const area = { minX: 0, minY: 0, maxX: view.worldWidth, maxY: view.worldHeight };
    // Destroyed displays stay in the set until they are removed by a message, so they are skipped
    // here.
    const extra = [...this.extraTargets]
      .filter(({ destroyed }) => !destroyed)
      .map((display) => worldBoundsOf(display, view));
    const dots = points.map(({ x, y }) => ({ minX: x, minY: y, maxX: x, maxY: y }));
    // Neighbours and points are counted separately, so too many of one kind don't suppress the
    // other. The work area and the extra targets are exempt from the limit.
    return [area, ...extra, ...this.fewInSight(this.neighbours()), ...this.fewInSight(dots)];
  }

  private *neighbours(): Generator<Bounds> {
    const { scene, selection, view } = this.context;
    const moved = new Set(selection.displays);
    for (const display of scene.all()) {
      // A display without `snapAble` takes part. Only an explicit `false` excludes it.
      if (moved.has(display) || !display.visible || (display as { snapAble?: boolean }).snapAble === false) {
        continue;
      }
      yield worldBoundsOf(display, view);
    }
  }

  private fewInSight(boxes: Iterable<Bounds>): Bounds[] {
    const { view } = this.context;
    const from = view.toWorld({ x: 0, y: 0 });
    const to = view.toWorld({ x: view.screenWidth, y: view.screenHeight });
    const seen: Bounds[] = [];
    for (const box of boxes) {
      const { minX, minY, maxX, maxY } = box;
      // Keeps boxes that are partly in sight or just touch the screen's edge.
      if (maxX < from.x || maxY < from.y || minX > to.x || minY > to.y) continue;
      // Exactly 150 boxes are kept, but one more in sight drops them all. As `neighbours` is a
      // generator, the bounds of the remaining displays are then never computed.
      if (seen.length === MOST_NEIGHBOURS) return [];
      seen.push(box);
    }
    return seen;
  }

  /** The offset, corrected so that the box lies on nearby lines. */
  snap(start: OrientedBounds, offset: Point): Point {
    const { minX, minY, maxX, maxY } = pointsBounds(start.hull);
    // At a zoom of 2, the 5 pixels are 2.5 units in the world, so snapping feels the same at each
    // zoom.
    const reach = REACH / this.context.view.zoom;
    // Low edge, centre and high edge after the move. A box from 10 to 30 moved by 4 gives 14, 24
    // and 34. A line at 25 then shifts it by 1, so the offset becomes 5.
    const places = (low: number, high: number, by: number) => [low + by, (low + high) / 2 + by, high + by];
    const x = nearestSnap(this.lines.x, places(minX, maxX, offset.x), reach);
    const y = nearestSnap(this.lines.y, places(minY, maxY, offset.y), reach);
    const snapped = { x: offset.x + (x?.shift ?? 0), y: offset.y + (y?.shift ?? 0) };
    this.draw(
      { minX: minX + snapped.x, minY: minY + snapped.y, maxX: maxX + snapped.x, maxY: maxY + snapped.y },
      x,
      y,
    );
    return snapped;
  }

  private draw(box: Bounds, x: Snap | undefined, y: Snap | undefined): void {
    const { view } = this.context;
    // Cleared at each step, so lines vanish as soon as the box leaves them.
    this.graphics.clear();
    const line = (from: Point, to: Point) => {
      const start = view.toScreen(from);
      const end = view.toScreen(to);
      this.graphics.moveTo(start.x, start.y).lineTo(end.x, end.y);
    };
    if (x) {
      const { at, from, to } = x.line;
      // Spans both the neighbour and the box. With a neighbour from 0 to 10 and the box from 50 to
      // 70, the line runs from 0 to 70.
      line({ x: at, y: Math.min(from, box.minY) }, { x: at, y: Math.max(to, box.maxY) });
    }
    if (y) {
      const { at, from, to } = y.line;
      line({ x: Math.min(from, box.minX), y: at }, { x: Math.max(to, box.maxX), y: at });
    }
    if (x || y) this.graphics.stroke({ color: COLOR, width: 1 });
  }

  end(): void {
    this.graphics.clear();
  }

  destroy(): void {
    if (!this.graphics.destroyed) this.graphics.destroy();
  }
}
