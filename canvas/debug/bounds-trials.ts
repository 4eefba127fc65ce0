/*
 * Offers functions for the console that show whether the different ways to measure displays agree,
 * as path texts, as logged comparisons or as boxes drawn into the world. They are put on the
 * global object only if the debug switch is on when the module loads. Each of them looks up the
 * host's canvas when it is called, so it follows a change of canvas. Measured stroke boxes are in
 * coordinates of the stage and are converted to the world before they are returned or drawn.
 */
import { Container, Graphics } from 'pixi.js';
import { createTaggedLogger } from '@/common/log';
import type { Display } from '../displays/display';
import { calcObjsBounds, getDisplaysBounds } from '../displays/display-bounds';
import type { OutlinedDisplay } from '../displays/display-paths';
import { matrixIn } from '../displays/transforms';
import { invertMatrix } from '../geometry/matrix';
import { PathData } from '../geometry/path-data';
import { addRectToBounds, boundsToRect, emptyBounds } from '../geometry/rects';
import type { Bounds, Rect } from '../geometry/types';
import { MM_PER_PT } from '../vocab/constants';

// For developers, to be called from the console if `debugCalcObjsBounds` is set.

const log = createTaggedLogger('[bounds]');
/**
 * The label by which the next run finds the boxes of the last one and removes them.
 */
const STROKE_TRIAL = 'test_strokeRealBounds';
/**
 * Sides count as equal if they differ by less than this.
 */
const SAME = 0.1;

/**
 * The part of the canvas that the trials need. `getDisplaysBounds` may be absent, and is then left
 * out of the comparison.
 */
interface TriedCanvas {
  viewport: Container;
  getViewportDisplayObjects(query: unknown): Display[];
  getDisplaysBounds?(displays: Display[], options: { relativeEle: Container | null }): Rect;
}

type Stroked = OutlinedDisplay & { getStrokeRealBounds?(): Bounds };

/** The canvas that the host shows at the moment. */
function shownCanvas(): TriedCanvas {
  // Looked up with each call, so the module can load before the host has made its canvas.
  const { KCMG } = globalThis as { KCMG?: { canvas?: TriedCanvas } };
  if (!KCMG?.canvas) throw new Error('There is no canvas');
  return KCMG.canvas;
}

const getDisplayBounds = (display: Display, container?: Container) => getDisplaysBounds([display], container);

function rectPath({ minX, minY, maxX, maxY }: Bounds): PathData {
  const path = new PathData();
  path.rect(minX, minY, maxX - minX, maxY - minY);
  return path;
}

/** Converts bounds from the stage to the world. */
function inWorld(bounds: Bounds, viewport: Container): Bounds {
  // The matrix leads from the viewport to the stage, so its inverse leads back. With a zoom of 2
  // and an offset of 10, x = 30 on the stage becomes (30 - 10) / 2 = 10 in the world.
  const toWorld = invertMatrix(matrixIn(viewport, rootOf(viewport)));
  return addRectToBounds(emptyBounds(), boundsToRect(bounds), toWorld);
}

/**
 * Climbs to the topmost parent. A container without a parent is its own root.
 */
function rootOf(container: Container): Container {
  return container.parent ? rootOf(container.parent) : container;
}

const joined = (paths: PathData[]) => paths.map(String).join('');

/** The measured boxes and the drawn shapes as path texts, which can be laid over each other. */
function testCalcObjsBounds(displays: Stroked[]) {
  const { viewport } = shownCanvas();
  // Brought into the coordinates of the viewport first, so that all the texts fit over each other.
  const fills = displays.map((display) => display.toPathData().transform(matrixIn(display, viewport)));
  // The stroke is applied after the transform, so the scale of a display doesn't change its width.
  // Cloning leaves the paths in `fills` as they are for `fillPath`.
  const strokes = fills.map((path, index) => {
    // Stroke widths are in points, the world is in millimetres. A display without a stroke counts
    // as 0.
    const width = (displays[index]!.displayStyle?.stroke?.width ?? 0) * MM_PER_PT;
    return path.clone().stroke({ width });
  });
  // Displays that can't measure their stroke, or give no bounds, add nothing here.
  const strokeBounds = displays.flatMap((display) => {
    const bounds = display.getStrokeRealBounds?.();
    return bounds ? [rectPath(inWorld(bounds, viewport))] : [];
  });
  const boundsPath = rectPath(
    calcObjsBounds(displays, { withStroke: true, relativeObj: viewport }),
  ).toString();
  const fillPath = joined(fills);
  const strokePath = joined(strokes);
  const strokeRealBoundsPath = joined(strokeBounds);
  const allCombinedPath = boundsPath + fillPath + strokePath + strokeRealBoundsPath;
  return { allCombinedPath, boundsPath, fillPath, strokePath, strokeRealBoundsPath };
}

interface CompareOptions {
  /**
   * Handed on to `getViewportDisplayObjects`, so it takes what that method takes.
   */
  query?: unknown;
  relativeObj?: Container;
  /** The names of the methods to compare. By default these are all. */
  compareMethods?: string[];
  /**
   * Measures all displays as one group instead of one by one: three displays then give one
   * comparison, not three. `getDisplayBounds` takes a single display and is skipped.
   */
  useGroupBounds?: boolean;
  /**
   * Logs the equal results as well. Differences are logged in any case.
   */
  showLog?: boolean;
}

/** Measures the same displays with all methods and logs where the results differ. */
function test_compareGetBoundsMethods({
  query = 'all',
  relativeObj,
  compareMethods,
  useGroupBounds = false,
  showLog = false,
}: CompareOptions = {}): true {
  const canvas = shownCanvas();
  const displays = canvas.getViewportDisplayObjects(query);
  for (const obj of useGroupBounds ? [displays] : displays.map((display) => [display])) {
    // Each method is wrapped in a function, so only the ones that were asked for run. False marks
    // one that doesn't apply.
    const methods: Record<string, (() => Rect | undefined) | false> = {
      calcObjsBounds: () => boundsToRect(calcObjsBounds(obj, { withStroke: true, relativeObj })),
      'canvas.getDisplaysBounds': () => canvas.getDisplaysBounds?.(obj, { relativeEle: relativeObj ?? null }),
      getDisplaysBounds: () => boundsToRect(getDisplaysBounds(obj, relativeObj)),
      getDisplayBounds: !useGroupBounds && (() => boundsToRect(getDisplayBounds(obj[0]!, relativeObj))),
    };
    const results: Record<string, Rect> = {};
    for (const [name, measure] of Object.entries(methods)) {
      // Ends up without a rectangle if the method isn't among the named ones, doesn't apply or
      // measures nothing. It is then missing from the results and can't count as a difference.
      const rect = (compareMethods?.includes(name) ?? true) && measure && measure();
      if (rect) results[name] = rect;
    }
    // All are compared with the first result, not with each other: widths of 10, 10.09 and 9.91
    // pass, although the last two are 0.18 apart. With fewer than two results there is nothing to
    // compare, and they count as equal.
    const [first, ...others] = Object.values(results);
    const isEqualVal = others.every((rect) =>
      (['x', 'y', 'width', 'height'] as const).every((side) => Math.abs(rect[side] - first![side]) < SAME),
    );
    const outcome = { obj, results, isEqualVal };
    if (showLog) console.log('testRes', outcome);
    console.assert(isEqualVal, `obj: ${obj.map(({ id }) => id).join(',')}`);
    if (!isEqualVal) log.error('结果不一致:', outcome);
  }
  return true;
}

/** Draws the box of every visible stroke in the world. */
function test_strokeRealBounds(displays?: Stroked[]): Container {
  const { viewport, getViewportDisplayObjects } = shownCanvas();
  const selected = getViewportDisplayObjects('selected');
  // Without an argument the selection is taken, and everything if nothing is selected.
  const tried = displays ?? (selected.length > 0 ? selected : getViewportDisplayObjects('all'));
  viewport.getChildByLabel(STROKE_TRIAL)?.destroy({ children: true });
  // Without events, the boxes don't catch pointers meant for the displays below them.
  const boxes = viewport.addChild(new Container({ label: STROKE_TRIAL, eventMode: 'none' }));
  for (const display of tried as Stroked[]) {
    if (!display.isStrokeStyleVisible() || !display.getStrokeRealBounds) continue;
    const { x, y, width, height } = boundsToRect(inWorld(display.getStrokeRealBounds(), viewport));
    // The boxes are children of the viewport, so the line is 1 unit of the world wide and grows
    // with the zoom.
    boxes.addChild(new Graphics().rect(x, y, width, height).stroke({ color: 0xff0000, width: 1 }));
  }
  return boxes;
}

/**
 * A global value decides if there is one, so false there overrules the storage. In the storage
 * only the exact text "true" switches debugging on.
 */
function isDebugging(): boolean {
  const { debugCalcObjsBounds } = globalThis as { debugCalcObjsBounds?: unknown };
  if (debugCalcObjsBounds !== undefined) return !!debugCalcObjsBounds;
  return globalThis.localStorage?.getItem('debugCalcObjsBounds') === 'true';
}

// Checked once, as the module loads. A switch that is set later has no effect until the next load.
if (isDebugging()) {
  console.log('%c[ ObjBounds ] debug mode enabled', 'color: white; background: blue; font-size: 24px');
  Object.assign(globalThis, {
    calcObjsBounds,
    getDisplayBounds,
    getDisplaysBounds,
    testCalcObjsBounds,
    test_compareGetBoundsMethods,
    test_strokeRealBounds,
  });
}
