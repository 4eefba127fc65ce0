import type { KitStrokeOptions } from 'pathkit-wasm';
import { withKitPaths } from '../kit/path-kit';
import { BoolOp, type BoolOperation, type BoolResult, type BoolService, boolOp } from './bool-op';
import { FillRule } from './fill-rule';
import { kitPathText } from './kit-path-text';
import { type PathRecord, toFillRule, toKitPath } from './kit-paths';
import { strokeKitPath } from './kit-strokes';
import { log } from './log';
import { PathData, parsePathString } from './path-data';
import { type Later, runLater, runNow, type Steps, settled } from './steps';
import type { Size } from './types';
import { simplifyWhole } from './whole-union';

/** What has to be known of a path's display to choose how its offset is computed. */
export interface PathOrigin extends Size {
  type: string;
  fillRule?: FillRule;
  /** Set for texts in fonts whose signs are mere lines. */
  isSingleLine?: boolean;
}

export interface PathObject extends PathRecord {
  originDisplay?: PathOrigin;
}

export interface OffsetOptions<Stroke = PathData | undefined> {
  /** Positive values grow the path, negative ones shrink it, and 0 returns it unchanged. */
  offset?: number;
  strokeOpts?: KitStrokeOptions;
  /** Traces the painted stroke of a path text. */
  getStrokePathByPotrace?: (text: string) => Stroke;
  /** Keeps holes. By default they are filled. */
  keepInner?: boolean;
}

const MOST_COMMANDS = 500;
/**
 * Scribbles fall into more pieces where they cross themselves, and the kit would be busy with them for minutes. Up to here, as
 * in a grid of bars, it takes a moment and is more exact than a traced outline.
 */
const MOST_PIECES = 1500;
const LARGE_OFFSET_RATIO = 0.4;

/** `offsetPath` uses the service for boolean operations, the synchronous form computes them itself. */
export function offsetPath(
  path: PathObject,
  { boolService, ...options }: OffsetOptions<Later<PathData | undefined>> & { boolService: BoolService },
): Promise<BoolResult> {
  const isTraced = isUsePotrace({ path, offset: options.offset });
  return runLater(offsetSteps(path, options, isTraced, (operation) => boolService.bool(operation).runTask()));
}

export function offsetPathSync(
  path: PathObject,
  { usePotrace, ...options }: OffsetOptions & { usePotrace?: boolean } = {},
): BoolResult {
  const isTraced = usePotrace ?? isUsePotrace({ path, offset: options.offset });
  return runNow(offsetSteps(path, options, isTraced, boolOp));
}

/** Whether to paint the stroke and trace it. For dense paths and large offsets, the kit would take too long. */
export function isUsePotrace({
  path,
  offset = 0,
  display = path.originDisplay,
}: {
  path: PathObject;
  offset?: number;
  display?: PathOrigin;
}): boolean {
  if (display?.isSingleLine) return true;
  if (display && !['PATH', 'BITMAP', 'TEXT'].includes(display.type)) return false;
  const { width, height } = shapeSize(path, display);
  const ratio = Math.min(Math.abs(offset) / height, Math.abs(offset) / width);
  return ratio >= LARGE_OFFSET_RATIO || path.data.toPathInfo().commands > MOST_COMMANDS;
}

function shapeSize({ data, originDisplay }: PathObject, display = originDisplay): Size {
  return display && display.type !== 'TEXT' ? display : data.getCurveBounds();
}

export function* offsetSteps(
  path: PathObject,
  {
    offset = 0,
    strokeOpts,
    getStrokePathByPotrace,
    keepInner = false,
  }: OffsetOptions<Later<PathData | undefined>>,
  isTraced: boolean,
  bool: (operation: BoolOperation) => Later<BoolResult>,
): Steps<BoolResult> {
  path.data = path.data.clone().closeMeetingEnds();
  if (offset === 0) return withKitPaths((keep) => toResult(keep(toKitPath({ path }))));
  const byKit = () => generateStrokeBySkia(path, offset, { strokeOpts, isLastResort: isTraced });
  const byPotrace = () => getPotraceStroke(path, offset, getStrokePathByPotrace);
  // If one way of making the stroke fails, the other one is tried.
  const stroke = isTraced ? ((yield* byPotrace()) ?? byKit()) : (byKit() ?? (yield* byPotrace()));
  if (!stroke) throw new Error('The stroke for a path offset could not be made');
  const closed = path.data.clone().trimOpenedContour();
  const whole = yield* settled(
    bool({
      op: offset > 0 ? BoolOp.UNION : BoolOp.REVERSE_DIFFERENCE,
      pathInfos: [
        [stroke.dPath, null, stroke.fillRule],
        [closed.toPathKitCmds(), path.matrix, path.fillRule],
      ],
    }),
  );
  if (keepInner) return whole;
  const contours = [...parsePathString(whole.dPath).iterateContoursAsPathData()];
  return yield* settled(
    bool({
      op: BoolOp.UNION,
      pathInfos: contours.map((contour) => [contour.toPathKitCmds(), null, FillRule.NONZERO]),
    }),
  );
}

/**
 * Turns small contours into polygons. When a canvas strokes a curve that is smaller than the stroke is wide, it leaves a
 * hole.
 */
export function withoutTightCurves(path: PathData, strokeWidth: number): PathData {
  let isSame = true;
  const contours = [...path.iterateContoursAsPathData()].map((contour) => {
    const { width, height } = contour.getCurveBounds();
    if (Math.max(width, height) >= strokeWidth) return contour;
    isSame = false;
    return contour.convertToLines({ minSegments: 8 });
  });
  return isSame ? path : PathData.fromCommands(contours.flatMap(({ commands }) => commands));
}

/**
 * The outline of a stroke that covers the offset on both sides. Undefined if the kit can't compute it, or if it would take
 * too long and isn't the last resort.
 */
function generateStrokeBySkia(
  path: PathObject,
  offset: number,
  { strokeOpts, isLastResort }: { strokeOpts?: KitStrokeOptions; isLastResort: boolean },
): BoolResult | undefined {
  return withKitPaths((keep) => {
    const data = offset < 0 ? path.data.clone().trimOpenedContour() : path.data;
    const line = keep(toKitPath({ path: { ...path, data } }));
    // Removes the edges between overlapping contours. The shrunk area would otherwise be cut there.
    if (offset < 0) {
      line.simplify();
      // The kit also splits curves that cross nothing, into up to four pieces.
      const most = Math.max(MOST_PIECES, 4 * data.commands.length);
      if (!isLastResort && line.toCmds().length > most) return undefined;
    }
    const stroke = strokeKitPath(line, { ...strokeOpts, width: 2 * Math.abs(offset) }, keep);
    // Checking takes long where many lines cross. In letters, few do.
    const isLetter = path.originDisplay?.type === 'TEXT';
    const outline = isLetter ? simplifyWhole(stroke, keep) : stroke.simplify();
    if (outline) return toResult(outline);
    log.warn('The kit could not stroke a path:', path.data.toString());
    return undefined;
  });
}

function* getPotraceStroke(
  path: PathObject,
  offset: number,
  getStrokePathByPotrace: ((text: string) => Later<PathData | undefined>) | undefined,
): Steps<BoolResult | undefined> {
  const trace = (line: PathData) =>
    settled(getStrokePathByPotrace?.(withoutTightCurves(line, 2 * Math.abs(offset)).toString()));
  if (offset > 0) path.strokePath ??= yield* trace(path.data);
  const stroke = offset > 0 ? path.strokePath : yield* trace(edgeOf(path));
  return stroke && { dPath: stroke.toString(), fillRule: path.fillRule ?? FillRule.NONZERO };
}

/** The outer edge of the area, without edges between overlapping contours. */
function edgeOf(path: PathObject): PathData {
  return withKitPaths((keep) => {
    const data = path.data.clone().trimOpenedContour();
    const area = keep(toKitPath({ path: { ...path, data }, unMatrix: true }));
    area.simplify();
    return parsePathString(kitPathText(area));
  });
}

function toResult(path: Parameters<typeof toFillRule>[0]): BoolResult {
  return { dPath: kitPathText(path), fillRule: toFillRule(path) };
}
