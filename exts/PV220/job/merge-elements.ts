import type { Logger } from '@/common/log';
import { UvSku } from '../model/hardware';
import { SPOT_COLOR_MODE } from '../model/print-parameters';
import type { CanvasHelper } from './canvas-helper';
import type { UvElementContext } from './element-context';
import { getCommonInkLayers, isRaisedKind } from './ink-layers';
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
  canvasHelper: Pick<CanvasHelper, 'getObjPlace'>;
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
  for (const group of groups.values()) {
    const isWhole = group.length === 1 || request.shouldIntersect === false;
    const parts = isWhole ? [group] : await splitByPlace(group, request);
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
  const { inkMode, inkLayers } = getCommonInkLayers({ ...uvCustomize, printType }, job);
  const { mode } = job.settings;
  return JSON.stringify({
    mode,
    printType,
    ...{ edgeChamfer, edgeWidth, inkMode, glossType, inkLayers },
    ...(job.printer.sku === UvSku.DOUBLE_UV && { whiteInkType: whiteKindOf(uvCustomize, job) }),
    ...(isRaisedKind(printType) && { smoothness, inverted }),
    ...(mode === 'ROTATE_ATTACHMENT' && { imageCorrection }),
  });
}

/** Members belong together when their places touch each other, also by way of a third one. */
async function splitByPlace(
  group: readonly UvElementContext[],
  { canvasHelper, spacing = DEFAULT_SPACING, logger }: MergeRequest,
): Promise<UvElementContext[][]> {
  const places: Place[] = [];
  for (const { key } of group) places.push(await canvasHelper.getObjPlace(key));
  const parts = joinNeighbours(places, spacing).map((part) => part.map((at) => group[at]!));
  logger.log(
    'UVMergeDiag',
    places,
    spacing,
    parts.map((part) => part.map(({ key }) => key)),
  );
  return parts;
}

/** Lists of positions, each beginning with its first member. Every place is larger by the spacing on all sides. */
export function joinNeighbours(places: readonly Place[], { x, y }: Spacing): number[][] {
  const isClose = (a: Place, b: Place) =>
    Math.max(a.x, b.x) - Math.min(a.x + a.width, b.x + b.width) < 2 * x &&
    Math.max(a.y, b.y) - Math.min(a.y + a.height, b.y + b.height) < 2 * y;
  let parts: number[][] = [];
  for (const [at, place] of places.entries()) {
    const isTouched = (part: number[]) => part.some((other) => isClose(places[other]!, place));
    const joined = [...parts.filter(isTouched).flat(), at].sort((a, b) => a - b);
    parts = [...parts.filter((part) => !isTouched(part)), joined];
  }
  return parts;
}
