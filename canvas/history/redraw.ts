import { createTaggedLogger } from '@/common/log';
import { copyData, pickFields } from '@/common/plain-data';
import { applyDisplayJSON } from '../core/apply-display';
import { buildDisplays } from '../core/build-displays';
import type { CanvasContext } from '../core/canvas-context';
import type { DisplaySnapshot, HistoryStack, OperationRecord } from '../core/operation-record';
import type { BitmapDisplay } from '../displays/bitmap/bitmap-display';
import type { Display } from '../displays/display';
import { DisplayType } from '../vocab/display-types';
import { DisplayEvent } from '../vocab/events';
import { SubEditMode, ToolMode } from '../vocab/tools';
import { isSameOrder } from './scene-order';

const log = createTaggedLogger('[history]');

const STANDING = ['visible', 'visibleState', 'enableTransform', 'lockState'];
const NO_DIFFERENCES = { extra: [], missing: [] };

/** The ids of the displays that were added, updated and removed. */
export interface RedrawResult {
  addEles: string[];
  updateEles: string[];
  removeEles: string[];
}

/** Displays with more state than their record has. */
interface Restorable {
  updateData?(record: DisplaySnapshot, isRedo: boolean): void;
}

/** Updates the canvas to the state at the top of the stack, after `record` was undone or redone. */
export function redraw(
  context: CanvasContext,
  stack: HistoryStack,
  record: OperationRecord,
  isRedo: boolean,
): RedrawResult {
  const { scene, selection } = context;
  const { top } = stack;
  const ids = record.curIDs ?? new Set<string>();
  const texture = !!record.effectData.texture;
  const changedAttr = texture ? 'texture' : 'all';
  const displays = scene.all();
  if (!top) return removeAll(context, displays);

  scene.layerMap = copyData(top.layerData);
  const allIDs = isRedo ? top.allIDs : withRemoved(top.allIDs, record);
  const isSame = allIDs === top.allIDs && isSameOrder(displays, top);
  const { extra, missing } = isSame ? NO_DIFFERENCES : differences(displays, allIDs);
  const removed = extra.map((display) => scene.record(display));
  if (extra.length > 0) {
    scene.remove(extra, { deepDestroy: false });
    // Not during an edit: changing the tool would end it, which adds a step and so clears all redo steps.
    if (!context.modes.curSubEditMode) context.modes.updateEditMode(ToolMode.SELECT);
  }
  const updated = restoreDisplays(context, stack, findTouched(displays, ids), record, isRedo);

  scene.groupMap = copyData(top.groupData);
  const added = recreateDisplays(context, stack, missing, record);
  if (!isSame) restoreOrder(context, top.zOrderImage);

  const [selectedIDs, selectedTags] = isRedo
    ? [record.nextSelectedIDs, record.nextSelectedGroupTags]
    : [record.prevSelectedIDs, record.prevSelectedGroupTags];
  const searched = { ...context.modes.curSubEditMode?.modeConfig, scope: 'all', ids: selectedIDs } as const;
  const selected = selectedIDs.length > 0 ? scene.query(searched) : [];
  selection.select(selected, selectedTags);

  // For a host that saves by itself, an empty picture means that the one it has is still valid.
  const tell = (display: Display) => scene.record(display, { texture });
  const records = () => [...added.map(tell), ...removed, ...updated.map(tell)];
  context.changes.announce(changedAttr, records);
  const removeEles = new Set(removed.map(({ id }) => id));
  return {
    addEles: added.map(({ id }) => id),
    updateEles: [...ids].filter((id) => !removeEles.has(id)),
    removeEles: [...removeEles],
  };
}

function removeAll(context: CanvasContext, displays: Display[]): RedrawResult {
  const { scene, modes } = context;
  const removed = displays.map((display) => scene.record(display));
  scene.remove(displays, { deepDestroy: false });
  modes.updateEditMode(ToolMode.SELECT);
  scene.layerMap = {};
  context.changes.announce('all', () => removed);
  return { addEles: [], updateEles: [], removeEles: removed.map(({ id }) => id) };
}

/** An undone removal also brings back displays that had been added without a record. */
function withRemoved(ids: ReadonlySet<string>, { type, curIDs }: OperationRecord): ReadonlySet<string> {
  const unknown = type === 'delete' ? [...(curIDs ?? [])].filter((id) => !ids.has(id)) : [];
  return unknown.length > 0 ? new Set([...ids, ...unknown]) : ids;
}

/** The displays that have to be removed, and the ids of those that have to come back. */
function differences(displays: Display[], wanted: ReadonlySet<string>) {
  const there = new Set(displays.map(({ id }) => id));
  return {
    extra: displays.filter(({ id }) => !wanted.has(id)),
    missing: [...wanted].filter((id) => !there.has(id)),
  };
}

/** The displays that the step has changed, by id. More than one display for an id is an error. */
function findTouched(displays: Display[], ids: ReadonlySet<string>): Map<string, Display[]> {
  const touched = new Map<string, Display[]>();
  const [only] = ids;
  const isTouched = ids.size === 1 ? (id: string) => id === only : (id: string) => ids.has(id);
  for (const display of displays) {
    const { id, destroyed } = display;
    if (!destroyed && isTouched(id)) touched.set(id, [...(touched.get(id) ?? []), display]);
  }
  return touched;
}

function restoreDisplays(
  context: CanvasContext,
  stack: HistoryStack,
  touched: ReadonlyMap<string, Display[]>,
  record: OperationRecord,
  isRedo: boolean,
): Display[] {
  const { scene, view } = context;
  const restored: Display[] = [];
  for (const [id, [display, ...others]] of touched) {
    if (others.length > 0) {
      log.error('find redundant elements', id);
      continue;
    }
    const attributes = display && findAttributes(stack, id);
    if (!attributes) continue;
    // When new content is put into a place of a template, the display keeps its id but may have another type.
    if (display.type !== attributes.type) {
      scene.remove([display], { deepDestroy: false });
      restored.push(...recreateDisplays(context, stack, [id], record));
      continue;
    }
    (display as Restorable).updateData?.(attributes, isRedo);
    if (hasOtherPicture(display, attributes)) announceTexture(context, display);
    // Cleared first, as the old style is merged into the present one. Otherwise a display without a style, or with a plain
    // colour, would keep a later gradient.
    display.displayStyle = undefined;
    applyDisplayJSON(display, attributes, view);
    if (display.isWorthKeeping()) restored.push(display);
    else scene.remove([display]);
  }
  return restored;
}

const hasOtherPicture = (display: Display, { base64 }: DisplaySnapshot) =>
  display.type === DisplayType.BITMAP && !!base64 && base64 !== (display as BitmapDisplay).originBase64;

/** Announces the display again when its picture has loaded, as only then its size is known. */
function announceTexture(context: CanvasContext, display: Display): void {
  display.once(DisplayEvent.TEXTURE_UPDATED, () =>
    context.changes.announce('texture', () => [context.scene.record(display, { texture: true })]),
  );
}

/**
 * The state of a display at the top of the stack: the newest record that has the display, with the present place in the
 * order, which may have changed without a record of the display.
 */
export function findAttributes(stack: HistoryStack, id: string): DisplaySnapshot | undefined {
  const attributes = findNewest(stack, id);
  const zOrder = stack.top?.zOrderImage.get(id);
  return attributes && zOrder !== undefined ? { ...attributes, zOrder } : attributes;
}

function findNewest({ undoStack, initOperation }: HistoryStack, id: string): DisplaySnapshot | undefined {
  for (let at = undoStack.length - 1; at >= 0; at--) {
    const attributes = undoStack[at]!.curAttributes?.get(id);
    if (attributes) return attributes;
  }
  return initOperation?.curAttributes?.get(id);
}

/**
 * The same for a removed display. Whether it was filled also depends on the canvas's settings, which aren't recorded, so the
 * value noted at the removal is used.
 */
function findRemoved(stack: HistoryStack, id: string): DisplaySnapshot | undefined {
  const removal = stack.redoStack.at(-1);
  const attributes = findAttributes(stack, id) ?? removal?.curAttributes?.get(id);
  if (!attributes || !removal || stack.top?.curAttributes?.has(id)) return attributes;
  const noted = removal.effectData[id] as { isFill?: boolean } | undefined;
  const isFill = removal.curAttributes?.get(id)?.isFill ?? noted?.isFill;
  return isFill === undefined ? attributes : { ...attributes, isFill };
}

function recreateDisplays(
  context: CanvasContext,
  stack: HistoryStack,
  missing: string[],
  { subMode, data }: OperationRecord,
): Display[] {
  if (missing.length === 0) return [];
  const { scene, view } = context;
  const records: DisplaySnapshot[] = [];
  for (const id of missing) {
    const attributes = findRemoved(stack, id);
    if (attributes) records.push(attributes);
    else log.warn('can not find attributes for', id);
  }
  const displays = buildDisplays(context, { displayJSONs: records, createNewGroupTag: false });
  // Displays that were added while contours were edited are no contours.
  const pathIds =
    subMode === SubEditMode.COMPOUND_PATH_EDIT ? (data?.pathIds as readonly string[]) : undefined;
  const contours = displays.filter(({ id }) => pathIds?.includes(id));
  scene.prepare(contours);
  for (const contour of contours) view.tempLayer.addChild(contour);
  const others = displays.filter((display) => !contours.includes(display));
  if (others.length > 0)
    scene.add(others, { autoSelected: false, ignoreUpdateZOrder: true, formHistory: true });
  const byId = new Map(records.map((record) => [record.id, record]));
  for (const display of displays) {
    if (!display.destroyed) applyDisplayJSON(display, byId.get(display.id)!, view);
  }
  const invalid = displays.filter((display) => !display.isWorthKeeping());
  scene.remove(invalid);
  return displays.filter(({ destroyed }) => !destroyed);
}

/**
 * Restores what entering and leaving a mode changes without redrawing: the displays' order, and whether they are visible.
 */
export function restoreStanding(
  context: CanvasContext,
  stack: HistoryStack,
  { curIDs = new Set() }: OperationRecord,
): void {
  const { scene } = context;
  scene.groupMap = copyData(stack.top!.groupData);
  restoreOrder(context, stack.top!.zOrderImage);
  for (const [id, [display]] of findTouched(scene.all(), curIDs)) {
    const known = findAttributes(stack, id);
    if (known) display?.parseJSON(pickFields(known, STANDING));
  }
}

function restoreOrder({ scene }: CanvasContext, image: ReadonlyMap<string, number>): void {
  for (const display of scene.all()) {
    const order = image.get(display.id);
    if (order !== undefined && order !== display.zOrder) display.zOrder = order;
  }
}
