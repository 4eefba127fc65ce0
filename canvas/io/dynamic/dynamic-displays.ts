import { pickFields } from '@/common/plain-data';
import { moveDisplays, rotateDisplays } from '../../commands/transform-units';
import type { CanvasContext } from '../../core/canvas-context';
import { orderStep } from '../../core/display-order';
import { removeDisplays } from '../../core/remove-displays';
import { BitmapDisplay } from '../../displays/bitmap/bitmap-display';
import { loadImage } from '../../displays/bitmap/load-image';
import type { Display } from '../../displays/display';
import { applyWorldMatrixToAll } from '../../displays/transforms';
import { matrixOf, scaling, translation } from '../../geometry/matrix';
import type { Rect, Size } from '../../geometry/types';
import type { DisplayJSON, DisplayPatch } from '../../vocab/display-json';
import { loadResources } from '../project/load-resources';
import { parseSvg } from '../svg/outside-uses';
import { adjustDisplay, type FitAlign, type FitType, type UnturnedBox, unturnedBox } from './fit-displays';

/** The state of a display before it is replaced. */
export type FormerAttributes = DisplayJSON & { groupBounds: UnturnedBox; orientBound: Rect };

export interface DynamicDisplay {
  id: string;
  type: 'BITMAP' | 'TEXT' | 'VECTOR';
  originAttr?: FormerAttributes;
  sourceData?: { imgSize?: Size; base64?: string; svg?: string } & DisplayPatch;
  attr?: { fitType?: FitType; align?: FitAlign };
}

const INHERITED = [
  ...['isFill', 'lockRatio', 'groupTag', 'layerTag', 'layerColor', 'visible', 'enableFill'],
  ...['enableTransform', 'lockState', 'visibleState', 'name', 'originColor', 'sourceId', 'fillRule'],
  ...['fill', 'stroke', 'refId'],
];
const OF_PICTURES = [
  ...['filterAttrsMap', 'filterList', 'isGray', 'sharpness', 'saturation', 'brightness', 'contrast'],
  ...['temperature', 'tone', 'grayValue', 'colorInverted'],
];

export function formerAttributes({ scene, view }: CanvasContext, id: string): FormerAttributes | undefined {
  const display = scene.find(id);
  if (!display) return undefined;
  const groupBounds = unturnedBox(display, view);
  return { ...scene.record(display), groupBounds, orientBound: view.getGroupBounds([display]) };
}

/** Loads the new content above the old one. If it can't be read, this fails, and the old display stays. */
async function load(context: CanvasContext, item: DynamicDisplay, readFormer: () => FormerAttributes) {
  const { base64, svg } = item.sourceData!;
  const names = item.type === 'BITMAP' ? [...INHERITED, ...OF_PICTURES] : INHERITED;
  const sourceData = item.type === 'BITMAP' ? await loadImage(base64!) : parseSvg(svg!);
  const options = {
    /** Read when the content is loaded, as the user may have hidden the old one meanwhile. */
    get displayJSON() {
      return pickFields(readFormer() as unknown as Record<string, unknown>, names) as DisplayPatch;
    },
    ignoreUpdateZOrder: true,
  };
  const [displays] = await loadResources(context, [{ sourceData: sourceData as never, options }]);
  if (displays?.length === 0) throw new Error('The new content shows nothing');
  // Undefined if another project has been opened meanwhile.
  return displays ?? [];
}

/** Gives the mask to the new picture, at the same place on the canvas. */
function handOverMask(old: Display | undefined, next: Display | undefined): void {
  if (!(old instanceof BitmapDisplay) || !(next instanceof BitmapDisplay) || !old.maskObject) return;
  const { isFill, enableFill } = old.exportMaskJSON() as DisplayPatch & {
    isFill?: boolean;
    enableFill?: boolean;
  };
  next.importMaskJSON({ ...old.maskObject.toJSON(next), isFill, enableFill } as DisplayPatch);
}

type Text = Display & { applyTextAnchorFixup?(): void };

function rewriteText(context: CanvasContext, texts: Text[], item: DynamicDisplay, box: UnturnedBox): void {
  const { imgSize: _size, base64: _picture, svg: _drawing, ...attributes } = item.sourceData!;
  const { view } = context;
  const pivot = view.toScreen(box.center);
  rotateDisplays(texts, { angle: -box.angle, pivot, displaysAsGroup: true });
  for (const text of texts) text.parseJSON(attributes);
  if (item.attr?.fitType === 'autoWidth') {
    for (const text of texts) text.applyTextAnchorFixup?.();
  } else if (texts[0]) {
    moveDisplays(view, texts, { x: box.x, y: box.y, displaysAsGroup: true });
    const sourceSize = unturnedBox(texts[0], view);
    adjustDisplay(view, texts, { sourceSize, targetSize: box, fitType: item.attr?.fitType });
  }
  rotateDisplays(texts, { angle: box.angle, pivot, displaysAsGroup: true });
}

/** Replaces a display's content. The size, angle and place in the order stay the same. */
export async function replaceContent(
  context: CanvasContext,
  old: Display[],
  item: DynamicDisplay,
): Promise<Display[]> {
  const atFirst = item.originAttr ?? formerAttributes(context, item.id);
  if (!item.sourceData || !atFirst || old.length === 0) return [];
  const readFormer = () => item.originAttr ?? formerAttributes(context, item.id) ?? atFirst;
  const { changes, selection, view } = context;
  const isThere = () => old.some(({ destroyed }) => !destroyed);
  const wasThere = isThere();
  const next = item.type === 'TEXT' ? old : await load(context, item, readFormer);
  if (next.length === 0 || (wasThere && !isThere())) {
    // The user has removed the display meanwhile.
    removeDisplays(context, next, { needEmit: false });
    return [];
  }
  const former = readFormer();
  const { groupBounds: box } = former;
  changes.run({ displays: next, attributes: 'all', needRecord: false }, () => {
    if (item.type === 'TEXT') {
      rewriteText(context, next, item, box);
      return;
    }
    const { fitType, align } = item.attr ?? {};
    // Uses the upright box, as a drawing may turn or mirror its only shape.
    const isUpright = true;
    moveDisplays(view, next, { x: box.x, y: box.y, displaysAsGroup: true, isUpright });
    const sourceSize = item.sourceData!.imgSize ?? view.getGroupBounds(next, true);
    adjustDisplay(view, next, { sourceSize, targetSize: box, fitType, align, isUpright });
    const pivot = view.toScreen(box.center);
    const { x, y } = pivot;
    if (box.isMirrored) {
      applyWorldMatrixToAll(next, matrixOf(translation(-x, -y), scaling(1, -1), translation(x, y)));
    }
    rotateDisplays(next, { angle: box.angle, pivot, displaysAsGroup: true });
    handOverMask(old[0], next[0]);
    const left = old.filter(({ destroyed }) => !destroyed);
    // The order may have been renumbered since `former` was read.
    const zOrder = left.length > 0 ? Math.min(...left.map((display) => display.zOrder)) : former.zOrder;
    if (left.length > 0) removeDisplays(context, left, {});
    // The id is taken over only now: with two displays of the same id, undo would fail.
    if (item.type === 'BITMAP' || item.originAttr) next[0]!.id = item.id;
    // All parts of the drawing take over the laser settings of the display that they replace, not only the first one.
    if (item.originAttr) for (const other of next.slice(1)) other.sourceId = item.id;
    const step = orderStep(next.length);
    next.forEach((display, index) => {
      display.zOrder = zOrder + index * step;
    });
    selection.transformer.updateGroupBounds();
  });
  return next;
}

/**
 * For drawings with several displays: the first one has the id of its place, and this has the ids of the others by that id.
 */
export type DrawingParts = Map<string, readonly string[]>;

export async function updateDynamicDisplays(
  context: CanvasContext,
  parts: DrawingParts,
  items: readonly DynamicDisplay[],
  { isNeedRefreshZOrder = true, isNeedRecord = false } = {},
): Promise<{ id: string[] }[]> {
  if (!Array.isArray(items)) throw new Error('dynamicDisplays is not array');
  const { changes, events, id: canvasId, scene } = context;
  const replacing = (items as readonly DynamicDisplay[]).map(async (item) => {
    const { id, type } = item;
    const find = (ids: readonly string[]) => scene.query({ scope: 'all', ids: [...ids] });
    const found = type === 'VECTOR' ? find([id]) : find([id]).slice(0, 1);
    const others = found.length > 0 && type !== 'TEXT' ? find(parts.get(id) ?? []) : [];
    const next = await replaceContent(context, [...found, ...others], item);
    const [first, ...rest] = next.map((display) => display.id);
    if (first === id) parts.set(id, rest);
    return next;
  });
  // If one item fails, the others are still replaced and announced to the host.
  const ends = await Promise.allSettled(replacing);
  const replaced = ends.map((end) => (end.status === 'fulfilled' ? end.value : []));
  const displays = replaced.flat();
  if (isNeedRefreshZOrder) scene.renumber();
  if (isNeedRecord && displays.length > 0)
    changes.run({ type: 'update', displays, effectData: { texture: true } }, () => {});
  const added = replaced.flatMap((list, at) => (items[at]!.type === 'TEXT' ? [] : list));
  const info = { canvasId, fromProjectInit: false, formHistory: false, sourceCanvasId: '' };
  if (added.length > 0) {
    const records = added.map((display) => scene.record(display, { texture: true }));
    events.emit('NEW_DISPLAYS_ADDED', records, info);
  }
  // Fails here if one of the items has failed.
  await Promise.all(replacing);
  return replaced.map((list) => ({ id: list.map(({ id }) => id) }));
}
