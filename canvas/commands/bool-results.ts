import type { CanvasContext } from '../core/canvas-context';
import { byOrder } from '../core/display-order';
import { resolveWhole } from '../core/end-edit';
import { type DisplayQuery, resolveDisplays } from '../core/resolve-displays';
import { ComposedDisplay, hasPicture } from '../displays/component/composed-display';
import { isFilled, lookOf } from '../displays/compound-path';
import type { Display } from '../displays/display';
import type { OutlinedDisplay } from '../displays/display-paths';
import { createDisplayFn } from '../displays/factory';
import { getDisplayStyleRecord } from '../displays/style-record';
import { TextDisplay } from '../displays/text/text-display';
import { matrixIn } from '../displays/transforms';
import { BoolOp, type PathInfo } from '../geometry/bool-op';
import { windForward, windHoles } from '../geometry/contour-direction';
import { FillRule } from '../geometry/fill-rule';
import { toKitTransform } from '../geometry/kit-paths';
import { IDENTITY, relativeMatrix } from '../geometry/matrix';
import { parsePathString } from '../geometry/path-data';
import type { Matrix, Point } from '../geometry/types';
import type { DisplayPatch } from '../vocab/display-json';
import { DisplayType } from '../vocab/display-types';
import { isWaiting } from './compound-paths';
import { replaceDisplays } from './replace-displays';

// The host computes boolean operations itself: it asks for the operands with `getBoolInfo`, and returns the resulting path.

/** "clipper" asks for points, any other value for paths. */
type BoolMode = 'clipper' | (string & {});

interface SkiaData {
  op: BoolOp;
  pathInfos: PathInfo[];
}

export type BoolInfo = {
  pointsList?: Point[][][];
  selectedIds: string[];
  isFill: boolean;
  /** The index of the lowest operand. */
  bottomIndex: number;
  layerTag?: string;
  layerColor?: string;
  visible: boolean;
  skiaData?: SkiaData;
  inheritAttr: DisplayPatch;
};

const FILLED_TOGETHER: readonly string[] = [BoolOp.UNION, BoolOp.INTERSECTION, BoolOp.XOR];

const lowestOf = (displays: readonly Display[]) => [...displays].sort(byOrder)[0];

/** Whether the result of the operation is filled. */
export function judgeIsFill(op: BoolOp, displays: readonly Display[]): boolean {
  if (FILLED_TOGETHER.includes(op)) return displays.every(isFilled);
  const bottom = lowestOf(displays);
  return op === BoolOp.DIFFERENCE && !!bottom && isFilled(bottom);
}

/**
 * The parts of a component become one path, though they may have different fill rules. So their contours are turned in a way
 * that keeps holes open by any rule.
 */
const outlineText = (display: OutlinedDisplay): string =>
  display instanceof ComposedDisplay
    ? display
        .componentToPaths(false)
        .map(({ path, fillRule }) => parsePathString(fillRule === FillRule.EVENODD ? windHoles(path) : path))
        .map(windForward)
        .join('')
    : display.toPathData().toString();

/**
 * The outline of each display with its matrix, which leads to the world, into another frame, or only to the display's
 * parent.
 */
function pathInfosOf(
  { view }: CanvasContext,
  displays: readonly OutlinedDisplay[],
  frame: unknown = 'viewport',
): PathInfo[] {
  const [a, b, c, d, tx, ty] = Array.isArray(frame) && frame.length === 6 ? (frame as number[]) : [];
  const reference = a === undefined ? undefined : ({ a, b, c, d, tx, ty } as Matrix);
  return displays.map((display) => {
    let matrix: Matrix = matrixIn(display, frame === 'viewport' || reference ? view : display.parent!);
    if (reference) matrix = relativeMatrix(matrix, reference);
    const { fillRule = FillRule.NONZERO } = display as { fillRule?: FillRule };
    const path = 'toPathData' in display ? outlineText(display) : '';
    return [path, Array.from(new Float32Array(toKitTransform(matrix))), fillRule];
  });
}

export function getPathInfos(
  context: CanvasContext,
  { query = 'selected', relMatArr = 'viewport' }: { query?: DisplayQuery; relMatArr?: unknown } = {},
): PathInfo[] {
  return pathInfosOf(context, resolveDisplays(context, query) as OutlinedDisplay[], relMatArr);
}

/** An empty object if an operand is a picture, a part of a component, or a text that waits for its font. */
export function getBoolInfo(
  context: CanvasContext,
  op: BoolOp,
  displays: readonly Display[] = context.selection.displays,
  { mode = 'clipper' }: { mode?: BoolMode } = {},
): BoolInfo | Record<string, never> {
  const bottom = lowestOf(displays);
  const isNone = (display: Display) => display.isPart || hasPicture(display) || isWaiting(display);
  if (!bottom || displays.some(isNone)) return {};
  const operands = displays as readonly OutlinedDisplay[];
  const { layerTag, layerColor, visible } = bottom;
  const { sourceId: _source, ...inheritAttr } = getDisplayStyleRecord(bottom);
  const info: BoolInfo = {
    selectedIds: displays.map(({ id }) => id),
    isFill: judgeIsFill(op, displays),
    bottomIndex: displays.indexOf(bottom),
    ...{ layerTag, layerColor, visible, inheritAttr: { ...inheritAttr, ...lookOf(bottom) } },
  };
  if (mode === 'clipper')
    info.pointsList = operands.map((display) => display.getRealPoints?.(context.view) ?? []);
  else info.skiaData = { op, pathInfos: pathInfosOf(context, [...operands].sort(byOrder)) };
  return info;
}

/** Fields that don't come from `BoolInfo` go into the result's record. */
export type BoolResultInfo = DisplayPatch &
  Partial<BoolInfo> & { selectedIDs?: string[]; fillRule?: FillRule };

/** Replaces the operands by the result. If that is empty, the operands are just removed. */
export function drawBoolResult(
  context: CanvasContext,
  op: BoolOp,
  pathText: string,
  // The contours of a result never cross, but may all run the same way round. With "nonzero" their holes would be filled.
  { selectedIDs, selectedIds, inheritAttr, fillRule = FillRule.EVENODD, ...info }: BoolResultInfo = {},
): Display | null {
  const { config, scene } = context;
  const old = resolveWhole(context, selectedIDs ?? selectedIds ?? []);
  const { fillColor, lineColor } = config.displayConfig;
  const { pointsList: _points, skiaData: _paths, bottomIndex: _index, id, ...own } = info;
  const record: DisplayPatch = {
    ...{ dPath: pathText, fillRule, graphicX: 0, graphicY: 0, fillColor, lineColor },
    ...own,
    // The result can't take an operand's id: undo brings the operand back.
    ...(id && !scene.find(id) && { id }),
    ...inheritAttr,
    // The attributes of the lowest operand may say that it is filled, though the result isn't.
    isFill: own.isFill ?? judgeIsFill(op, old),
  };
  const isEmpty = !pathText || pathText === 'M0,0';
  const result = isEmpty ? undefined : createDisplayFn(DisplayType.PATH, record);
  if (!result && old.length === 0) return null;
  const prevSelectedIDs = old.map(({ id }) => id);
  replaceDisplays(context, 'bool_operation', { old, next: result ? [result] : [], prevSelectedIDs });
  return result ?? null;
}

/** What the host needs to merge a text's signs into one path. */
export function getTextWeldInfo(
  context: CanvasContext,
  op: BoolOp = BoolOp.UNION,
  text?: Display,
  { mode = 'clipper' }: { mode?: BoolMode } = {},
) {
  const { displays } = context.selection;
  const target = text ?? (displays.length === 1 ? displays[0] : undefined);
  if (!(target instanceof TextDisplay)) return undefined;
  const signs = target.computedSVG.filter(({ dPath }) => dPath);
  const { fillColor, lineColor } = target.config;
  const own = { fillColor, lineColor, sourceId: target.id, id: context.services.newId() };
  const pathJSON: DisplayPatch = { ...getDisplayStyleRecord(target), ...own };
  if (mode === 'clipper') return { info: getBoolInfo(context, op, signs), pathJSON };
  target.updateLocalTransform();
  const matrix = toKitTransform(target.localTransform ?? IDENTITY);
  return { pathJSON, skiaData: { op, pathInfos: pathInfosOf(context, signs, 'local'), matrix } };
}
