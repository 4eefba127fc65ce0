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
import type { Matrix, Point } from '../geometry/types';
import type { DisplayPatch } from '../vocab/display-json';
import { DisplayType } from '../vocab/display-types';
import { isWaiting } from './compound-paths';
import { replaceDisplays } from './replace-displays';

// The host computes a boolean operation between the two halves: it asks for the operands and gives back the path.

/** "clipper" takes points; any other one takes paths. */
type BoolMode = 'clipper' | (string & {});

interface SkiaData {
  op: BoolOp;
  pathInfos: PathInfo[];
}

export type BoolInfo = {
  pointsList?: Point[][][];
  selectedIds: string[];
  isFill: boolean;
  /** The operand that lies lowest. */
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

/** Parts of a component may have fill rules of their own, and become one path: only their holes stay open, by any rule. */
const outlineText = (display: OutlinedDisplay): string =>
  display instanceof ComposedDisplay
    ? display
        .componentToPaths(false)
        .map(({ path, fillRule }) => windForward(fillRule === FillRule.EVENODD ? windHoles(path) : path))
        .join('')
    : display.toPathData().toString();

/** The outline of each display with the way to the frame: the world, another matrix, or only to the display's parent. */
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

/** Nothing when a picture is among the operands, a part of a component, or what waits for its font. */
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

/** What is no answer to the operands' questions belongs to the result's record. */
export type BoolResultInfo = DisplayPatch &
  Partial<BoolInfo> & { selectedIDs?: string[]; fillRule?: FillRule };

/** Puts the result in the place of its operands. An empty one leaves nothing. */
export function drawBoolResult(
  context: CanvasContext,
  op: BoolOp,
  pathText: string,
  // The contours of a result never cross, but may run the same way round: only so do its holes stay open.
  { selectedIDs, selectedIds, inheritAttr, fillRule = FillRule.EVENODD, ...info }: BoolResultInfo = {},
): Display | null {
  const { config, scene } = context;
  const old = resolveWhole(context, selectedIDs ?? selectedIds ?? []);
  const { fillColor, lineColor } = config.displayConfig;
  const { pointsList: _points, skiaData: _paths, bottomIndex: _index, id, ...own } = info;
  const record: DisplayPatch = {
    ...{ dPath: pathText, fillRule, graphicX: 0, graphicY: 0, fillColor, lineColor },
    ...own,
    // That of an operand belongs to it: undo brings it back.
    ...(id && !scene.find(id) && { id }),
    ...inheritAttr,
    // The lowest operand may be filled, and the result not.
    isFill: own.isFill ?? judgeIsFill(op, old),
  };
  const isEmpty = !pathText || pathText === 'M0,0';
  const result = isEmpty ? undefined : createDisplayFn(DisplayType.PATH, record);
  if (!result && old.length === 0) return null;
  const prevSelectedIDs = old.map(({ id }) => id);
  replaceDisplays(context, 'bool_operation', { old, next: result ? [result] : [], prevSelectedIDs });
  return result ?? null;
}

/** What is needed to make one path of a text's signs. */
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
