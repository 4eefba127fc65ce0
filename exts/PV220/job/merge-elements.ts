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

/** Elements that become one picture. */
export interface ExportItem {
  representativeCtx: UvElementContext;
  idsToExport: string[];
}

/** The ids that an id stands for, or itself. */
export type MergeIdsMap = Record<string, string | string[]>;

interface MergeRequest {
  job: PrintJob;
  /** Where an element lies with all that is seen of it. */
  placeOf(id: string): Promise<Place>;
  spacing?: Spacing;
  /** Only neighbours are merged. */
  shouldIntersect?: boolean;
  logger: Logger;
}

const DEFAULT_SPACING = { x: 5, y: 5 };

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
  const groups = new Map<string, UvElementContext[]>();
  for (const context of contexts) {
    const name = isMergeable(context, request.job) ? signatureOf(context, request.job) : context.key;
    const group = groups.get(name);
    if (group) group.push(context);
    else groups.set(name, [context]);
  }
  const items = new Map<UvElementContext, string[]>();
  const everywhere = { x: Number.POSITIVE_INFINITY, y: Number.POSITIVE_INFINITY };
  const spacing = request.shouldIntersect === false ? everywhere : (request.spacing ?? DEFAULT_SPACING);
  for (const group of groups.values()) {
    const parts = group.length === 1 ? [group] : await splitByPlace(group, contexts, { ...request, spacing });
    for (const part of parts) {
      items.set(
        part[0]!,
        part.map(({ key }) => key),
      );
    }
  }
  const first = contexts.filter((context) => items.has(context));
  return {
    outputItems: first.map((context) => ({
      representativeCtx: context,
      idsToExport: items.get(context)!,
    })),
    mergeIdsMap: Object.fromEntries(
      first.map((context) => {
        const ids = items.get(context)!;
        return [context.key, ids.length === 1 ? context.key : ids];
      }),
    ),
  };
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

/** Members belong together when their places touch each other, also by way of a third one. */
async function splitByPlace(
  group: readonly UvElementContext[],
  contexts: readonly UvElementContext[],
  { placeOf, spacing, logger }: MergeRequest & { spacing: Spacing },
): Promise<UvElementContext[][]> {
  // With what lies between them.
  const stack = contexts.slice(contexts.indexOf(group[0]!), contexts.indexOf(group.at(-1)!) + 1);
  const places: Place[] = [];
  for (const { key } of stack) places.push(await placeOf(key));
  const members = group.map((context) => stack.indexOf(context));
  const parts = joinNeighbours(places, spacing, members).map((part) => part.map((at) => stack[at]!));
  logger.log(
    'UVMergeDiag',
    places,
    spacing,
    parts.map((part) => part.map(({ key }) => key)),
  );
  return parts;
}

/**
 * Lists of positions, each beginning with its first member, with which the others are printed. The places are those of a
 * stack, from its bottom: nobody joins who lies on something that is printed only after the first one. Every place is
 * larger by the spacing on all sides.
 */
export function joinNeighbours(
  places: readonly Place[],
  spacing: Spacing,
  members: readonly number[] = [...places.keys()],
): number[][] {
  const isClose = (a: Place, b: Place, { x, y }: Spacing) =>
    Math.max(a.x, b.x) - Math.min(a.x + a.width, b.x + b.width) < 2 * x &&
    Math.max(a.y, b.y) - Math.min(a.y + a.height, b.y + b.height) < 2 * y;
  const partOf = new Map<number, number[]>();
  /** Each part is fine by itself: only what is printed between their first members may lie below the later one. */
  const canJoin = (first: number[], later: number[]) => {
    // From the top: a label mostly lies on what comes right before it.
    for (let at = later[0]! - 1; at > first[0]!; at--) {
      if (partOf.get(at) === first) continue;
      if (later.some((member) => isClose(places[at]!, places[member]!, { x: 0, y: 0 }))) return false;
    }
    return true;
  };
  let parts: number[][] = [];
  for (const at of members) {
    let joined = [at];
    const others: number[][] = [];
    for (const part of parts) {
      const [first, later] = part[0]! < joined[0]! ? [part, joined] : [joined, part];
      const touches = part.some((other) => isClose(places[other]!, places[at]!, spacing));
      if (touches && canJoin(first, later)) {
        for (const member of later) {
          first.push(member);
          partOf.set(member, first);
        }
        joined = first;
      } else others.push(part);
    }
    partOf.set(at, joined);
    parts = [...others, joined];
  }
  return parts.map((part) => part.sort((a, b) => a - b));
}
