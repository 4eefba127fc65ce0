import type { Logger } from '@/common/log';
import { UvSku } from '../model/hardware';
import { SPOT_COLOR_MODE } from '../model/print-parameters';
import type { UvElementContext } from './element-context';
import { getCommonInkLayers, isRaisedKind, whiteShrinkOf } from './ink-layers';
import type { Place } from './kit-pictures';
import type { PrintJob } from './print-settings';
import { whiteKindOf } from './slice-param';

/** In mm. */
interface Spacing {
  x: number;
  y: number;
}
/** A number counts for both axes. */
export type MergeSpacing = number | Partial<Spacing>;

/** Elements that are exported as one picture. */
export interface ExportItem {
  representativeCtx: UvElementContext;
  idsToExport: string[];
}

/** The ids that an id stands for, or itself. */
export type MergeIdsMap = Record<string, string | string[]>;

interface MergeRequest {
  job: PrintJob;
  /** The place of an element with everything that is visible of it. */
  placeOf(id: string): Promise<Place>;
  spacing?: Spacing;
  /** Only neighbours are merged. */
  shouldIntersect?: boolean;
  logger: Logger;
}

const DEFAULT_SPACING = { x: 5, y: 5 };
const NOWHERE = { x: Number.NaN, y: Number.NaN, width: 0, height: 0 };

export function spacingOf(spacing: MergeSpacing = {}, defaults: Spacing = DEFAULT_SPACING): Spacing {
  const { x = defaults.x, y = defaults.y } =
    typeof spacing === 'number' ? { x: spacing, y: spacing } : spacing;
  return { x: Math.max(0, x), y: Math.max(0, y) };
}

/** Elements that print alike and lie close together are exported, sliced and printed as one. */
export async function getUVElementMergedContexts(
  contexts: readonly UvElementContext[],
  request: MergeRequest,
): Promise<{ outputItems: ExportItem[]; mergeIdsMap: MergeIdsMap }> {
  const { job, logger, shouldIntersect = true } = request;
  const everywhere = { x: Number.POSITIVE_INFINITY, y: Number.POSITIVE_INFINITY };
  const spacing = shouldIntersect ? (request.spacing ?? DEFAULT_SPACING) : everywhere;
  const firstOf = new Map<string, number>();
  const kinds = contexts.map((context, at) => {
    const name = isMergeable(context, job) ? signatureOf(context, job) : context.key;
    const kind = firstOf.get(name) ?? at;
    firstOf.set(name, kind);
    return kind;
  });
  const places = await readPlaces(contexts, kinds, request);
  const outputItems = joinNeighbours(places, spacing, kinds).map((part) => ({
    representativeCtx: contexts[part[0]!]!,
    idsToExport: part.map((at) => contexts[at]!.key),
  }));
  const mergeIdsMap = Object.fromEntries(
    outputItems.map(({ representativeCtx: { key }, idsToExport: ids }) => [
      key,
      ids.length === 1 ? key : ids,
    ]),
  );
  if (firstOf.size < contexts.length) logger.log('UVMergeDiag', places, spacing, mergeIdsMap);
  return { outputItems, mergeIdsMap };
}

/**
 * An element has to be drawn to know its place. So this is done only for elements that could be joined, and for those
 * between them.
 */
async function readPlaces(
  contexts: readonly UvElementContext[],
  kinds: readonly number[],
  { placeOf }: MergeRequest,
): Promise<Place[]> {
  const lastOf = new Map(kinds.map((kind, at) => [kind, at]));
  const places: Place[] = [];
  let end = 0;
  for (const [at, { key }] of contexts.entries()) {
    const kind = kinds[at]!;
    end = Math.max(end, lastOf.get(kind)!);
    places.push(kind < at || at < end ? await placeOf(key) : NOWHERE);
  }
  return places;
}

function isMergeable({ printType, canvasData, uvCustomize }: UvElementContext, job: PrintJob): boolean {
  const { edgeChamfer = 'vertical', inkMode, imageCorrection } = uvCustomize;
  const isTurned = job.settings.mode === 'ROTATE_ATTACHMENT' && imageCorrection;
  const isOwn = printType === 'RELIEF_PRINT' || canvasData.subtype === 'lenticular';
  return !isOwn && !isTurned && edgeChamfer === 'vertical' && inkMode !== SPOT_COLOR_MODE;
}

function signatureOf({ printType, uvCustomize }: UvElementContext, job: PrintJob): string {
  const { edgeChamfer, edgeWidth, smoothness, inverted, glossType, imageCorrection } = uvCustomize;
  const { saveInk = 0, sidePrintColor = false } = uvCustomize;
  const { enableBilateralSmooth, bilateralEdgeThreshold = 0 } = uvCustomize;
  const plan = getCommonInkLayers({ ...uvCustomize, printType }, job);
  const { inkMode, inkLayers } = plan;
  const { mode } = job.settings;
  return JSON.stringify({
    mode,
    printType,
    ...{ edgeChamfer, edgeWidth, inkMode, glossType, inkLayers },
    whiteShrink: whiteShrinkOf(plan, uvCustomize.whiteEdgeReduction, job.settings.whiteEdgeReduction),
    ...(job.printer.sku === UvSku.DOUBLE_UV && { whiteInkType: whiteKindOf(uvCustomize, job) }),
    ...(isRaisedKind(printType) && {
      ...{ smoothness, inverted, saveInk, sidePrintColor },
      ...(enableBilateralSmooth && { bilateralEdgeThreshold }),
    }),
    ...(mode === 'ROTATE_ATTACHMENT' && { imageCorrection }),
  });
}

/**
 * Groups places that are printed together: of one kind, and touching each other, also by way of a third one. Each place
 * counts as larger by the spacing on all sides. A group is a list of positions, and is printed with its first member. The
 * places are a stack, from its bottom: none can join that lies on something printed only after that member.
 */
export function joinNeighbours(
  places: readonly Place[],
  spacing: Spacing,
  kinds: readonly number[] = places.map(() => 0),
): number[][] {
  const isClose = (a: Place, b: Place, { x, y }: Spacing) =>
    Math.max(a.x, b.x) - Math.min(a.x + a.width, b.x + b.width) < 2 * x &&
    Math.max(a.y, b.y) - Math.min(a.y + a.height, b.y + b.height) < 2 * y;
  const printedWith = [...places.keys()];
  /** By position, what lies below it, from the top: the nearest one is mostly what keeps it from joining. */
  const below = places.map((place, at) => {
    const lower = printedWith.slice(0, at).reverse();
    return lower.filter((other) => isClose(places[other]!, place, { x: 0, y: 0 }));
  });
  const canJoin = ([first]: number[], later: number[]) => {
    const isReady = (at: number) => printedWith[at]! <= first! || printedWith[at] === later[0];
    return later.every((member) => below[member]!.every(isReady));
  };
  const partsOf = new Map<number, number[][]>();
  for (const [at, place] of places.entries()) {
    let joined = [at];
    const others: number[][] = [];
    for (const part of partsOf.get(kinds[at]!) ?? []) {
      const [first, later] = part[0]! < joined[0]! ? [part, joined] : [joined, part];
      const touches = part.some((other) => isClose(places[other]!, place, spacing));
      if (touches && canJoin(first, later)) {
        for (const member of later) {
          first.push(member);
          printedWith[member] = first[0]!;
        }
        joined = first;
      } else others.push(part);
    }
    partsOf.set(kinds[at]!, [...others, joined]);
  }
  const parts = [...partsOf.values()].flat().map((part) => part.sort((a, b) => a - b));
  return parts.sort(([a], [b]) => a! - b!);
}
