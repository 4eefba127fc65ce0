/*
 * Turns records into displays, either as copies with new IDs or as imports that follow the
 * caller's build options. Pasting and importing each run inside one change, which reads the
 * displays through a callback because they exist only once its body has run. Groups that appear
 * meanwhile are found by comparing the group map with the tags noted beforehand, and are handed to
 * the selection.
 */
import { type BuildRequest, buildDisplays } from '../core/build-displays';
import type { AddOptions, CanvasContext } from '../core/canvas-context';
import { byOrder, orderStep, topOrder } from '../core/display-order';
import { type GroupMap, isGroupTag } from '../core/tables';
import type { Display } from '../displays/display';
import { keepWorthy } from '../displays/display-tree';
import type { Point } from '../geometry/types';
import type { DisplayJSON, DisplayPatch } from '../vocab/display-json';
import { TargetContainer } from '../vocab/layout';
import { moveDisplays } from './transform-units';

interface PasteOptions {
  createNewGroupTag?: boolean;
  /** The groups that are kept, and their settings at the time of copying. */
  groupTags?: readonly string[];
  pasteGroupMap?: GroupMap;
  ignoreUpdateZOrder?: boolean;
}

/** Adds copies of the records right above the selection, in its group, or on top of everything if nothing is selected. */
export function addCopies(
  context: CanvasContext,
  records: readonly DisplayPatch[],
  { createNewGroupTag = true, groupTags = [], pasteGroupMap = {}, ignoreUpdateZOrder }: PasteOptions = {},
): Display[] {
  const { scene, selection } = context;
  const built = buildDisplays(context, {
    displayJSONs: records,
    createNewID: true,
    createNewGroupTag,
    groupTags,
    groupMap: pasteGroupMap,
  });
  // Drops empty displays before the others are announced.
  const displays = keepWorthy(built);
  // Read before scene.add, so that the copies themselves don't count.
  const top = topOrder(scene.query());
  // The selected display with the highest order, or undefined without a selection.
  const [topSelected] = [...selection.displays].sort(byOrder).reverse();
  if (!ignoreUpdateZOrder) {
    const base = topSelected?.zOrder ?? top;
    // Without a selection the step is 1: above a top of 7, three copies get 8, 9 and 10.
    const distance = topSelected ? orderStep(displays.length) : 1;
    const tag = topSelected?.groupTag;
    // If the whole group is selected, the copies stay out of it; they join only when single
    // members are selected.
    const isJoining = isGroupTag(tag) && !selection.groupTags.includes(tag);
    // Sorts a copy of the array, so that the copies keep their relative order on the stage while
    // the returned list keeps its own.
    [...displays].sort(byOrder).forEach((display, index) => {
      display.zOrder = base + (index + 1) * distance;
      if (isJoining) display.groupTag = tag;
    });
  }
  scene.add(displays, { autoSelected: false, ignoreUpdateZOrder: true });
  if (!ignoreUpdateZOrder) {
    scene.renumber();
    // Joining copies have lost the tag they were built with, so a group made for them may have no
    // members left. This has to come after the tags are final.
    scene.dropUnusedGroups();
  }
  return displays.filter(({ destroyed }) => !destroyed);
}

/** Pastes records from a clipboard. With a point of the page, the top left corner of their box is placed there. */
export function pasteRecords(
  context: CanvasContext,
  records: readonly DisplayPatch[],
  {
    needRecord = true,
    autoSelected = true,
    byScreenPosition,
    effectData,
    ...options
  }: PasteOptions & {
    needRecord?: boolean;
    autoSelected?: boolean;
    byScreenPosition?: Point;
    effectData?: Record<string, unknown>;
  } = {},
): DisplayJSON[] {
  if (!Array.isArray(records) || records.length === 0) return [];
  const { changes, history, plugins, scene, selection, surface, view } = context;
  // Must be taken before the change runs; afterwards new tags couldn't be told from old ones.
  const groupsBefore = new Set(Object.keys(scene.groupMap));
  let displays: Display[] = [];
  const change = { type: 'display_parse', displays: () => displays, needRecord, effectData } as const;
  changes.run(change, (actionTag) => {
    displays = addCopies(context, records, options);
    if (byScreenPosition) {
      const { left = 0, top = 0 } = surface.canvas?.getBoundingClientRect() ?? {};
      // The position of the canvas on the page is subtracted first: x 300 with the canvas's left
      // edge at 100 gives 200. Without a canvas nothing is subtracted.
      const screen = { x: byScreenPosition.x - left, y: byScreenPosition.y - top };
      moveDisplays(view, displays, { ...view.toWorld(screen), displaysAsGroup: true });
    }
    const addEles = displays.map(({ id, sourceId }) => ({ id, sourceId }));
    plugins.notify({ eventName: 'DISPLAY_PARSE', data: { addEles, actionTag, effectData } });
    if (autoSelected) selection.select(displays, newGroups(scene.groupMap, groupsBefore));
  });
  const { redoStack, undoStack } = history.stack;
  // They become part of the initial state. Otherwise undoing the first step would remove them for good.
  if (!needRecord && undoStack.length === 0 && redoStack.length === 0) {
    history.record(displays, {}, { type: 'display_parse', needRecord, effectData });
  }
  return displays.map((display) => scene.record(display));
}

/**
 * Pasting into groups that existed before yields no tags here.
 */
const newGroups = (groups: GroupMap, before: ReadonlySet<string>) =>
  Object.keys(groups).filter((tag) => !before.has(tag));

/**
 * Build and add options share one object, because importRecords passes the same rest to
 * buildDisplays and to scene.add.
 */
export interface ImportOptions extends Omit<BuildRequest, 'displayJSONs'>, AddOptions {
  container?: TargetContainer;
  needRecord?: boolean;
  returnType?: 'json' | 'id';
}

/** Adds displays from records. Unlike pasted ones, they can keep their place in the order. */
export function importRecords(
  context: CanvasContext,
  records: readonly DisplayPatch[],
  {
    container = TargetContainer.viewport,
    needRecord = true,
    autoSelected = true,
    returnType = 'json',
    ...options
  }: ImportOptions = {},
): DisplayJSON[] | string[] {
  if (!Array.isArray(records) || records.length === 0) return [];
  const { changes, scene, selection, view } = context;
  const groupsBefore = new Set(Object.keys(scene.groupMap));
  let displays: Display[] = [];
  changes.run({ type: 'add', displays: () => displays, needRecord }, () => {
    const built = buildDisplays(context, { ...options, displayJSONs: records });
    displays = keepWorthy(built);
    if (container === TargetContainer.viewport) {
      // Selecting is put off until the destroyed displays are filtered out and the new groups are
      // known.
      scene.add(displays, { ...options, autoSelected: false });
      displays = displays.filter(({ destroyed }) => !destroyed);
    } else {
      // Other containers bypass scene.add: the displays are only prepared and become children of
      // the temporary layer.
      scene.prepare(displays, options.beforeActions);
      for (const display of displays) view.tempLayer.addChild(display);
    }
    if (autoSelected) selection.select(displays, newGroups(scene.groupMap, groupsBefore));
  });
  // A returnType other than "id" or "json" gives an empty list, although the displays were added.
  if (returnType === 'id') return displays.map(({ id }) => id);
  return returnType === 'json' ? displays.map((display) => scene.record(display)) : [];
}
