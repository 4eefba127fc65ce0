/*
 * Builds the canvas members that deal with the displays of a design. Queries are first resolved to
 * displays; additions then go to the scene, and removals to `removeDisplays` or, during a
 * sub-edit, to the mode that is active. Records are made by the scene. The functions keep no state
 * of their own: they share the context, and look up modes, history and settings anew at each call,
 * because these can change between calls.
 */
import { createTaggedLogger } from '@/common/log';
import type { Display } from '../displays/display';
import { createDisplayFn } from '../displays/factory';
import { SetMultiMap } from '../kit/multi-map';
import type { DisplayJSON, DisplayPatch } from '../vocab/display-json';
import { DisplayType } from '../vocab/display-types';
import { TargetContainer } from '../vocab/layout';
import { type BuildRequest, buildDisplays, replaceKComponentProcessId } from './build-displays';
import type { AddOptions, CanvasContext } from './canvas-context';
import type { DisplayQueryOptions } from './canvas-options';
import { byOrder, topOrder } from './display-order';
import { endEdit, resolveWhole } from './end-edit';
import { type RemoveOptions, removeDisplays } from './remove-displays';
import { type DisplayQuery, resolveDisplays } from './resolve-displays';

const log = createTaggedLogger('[canvas]');

/**
 * The records are an argument of their own, and a group map can't be given on this way.
 */
type AddByRecordOptions = Omit<BuildRequest, 'displayJSONs' | 'groupMap'> &
  AddOptions & { container?: TargetContainer };

/** Adds, removes and finds displays of the design, and makes their records. */
export function displaysApi(context: CanvasContext) {
  const { events, scene, selection, services, view } = context;

  // Takes one display or a list. `flat` makes a new list of either, so the scene doesn't get the
  // caller's own array.
  const addToDisplayLayer = (displays: Display | Display[], options?: AddOptions) =>
    scene.add([displays].flat(), options);

  const getViewportDisplayObjects = (query: DisplayQuery = 'all', options?: DisplayQueryOptions) =>
    resolveDisplays(context, query, options);

  // Without a query the records of all displays are made, as undefined sets off the default of
  // `getViewportDisplayObjects`.
  const getMultiDisplayJSON = (
    query?: DisplayQuery,
    options?: { texture?: boolean },
    queryOptions?: DisplayQueryOptions,
  ): DisplayJSON[] =>
    getViewportDisplayObjects(query, queryOptions).map((display) => scene.record(display, options));

  return {
    addToDisplayLayer,
    beforeAddToDisplayLayer: (displays: Display[] = [], actions?: AddOptions['beforeActions']) =>
      scene.prepare(displays, actions),
    commonActionToDisplay: (display: Display) => scene.prepare([display]),
    updateDisplayForCanvas(display: Display & { updateFlattenDisplay?(part: string): void }): void {
      scene.connectToCanvas(display);
      // Not every display has this method; for those without it, connecting is all that happens.
      display.updateFlattenDisplay?.('all');
    },
    afterAddToDisplayLayer: (displays: Display[], options?: AddOptions) =>
      scene.announceAdded(displays, options),
    // Only puts the displays into the layer. Preparing them before and announcing them after are
    // separate calls, which `addToDisplayLayer` spares the caller.
    viewportAddChild(displays: Display[]): void {
      for (const display of displays) view.displayLayer.addChild(display);
    },
    /** The old name of `addToDisplayLayer`. */
    addDisplayToViewport(
      displays: Display | Display[],
      autoSelected = true,
      ignoreUpdateZOrder = false,
    ): void {
      log.warn('即将废弃 请修改为addToDisplayLayer');
      addToDisplayLayer(displays, { autoSelected, ignoreUpdateZOrder });
    },
    /** The old name of `beforeAddToDisplayLayer`. */
    beforeAddDisplayToViewport(displays: Display[], actions?: AddOptions['beforeActions']): void {
      log.warn('即将废弃，请使用 beforeAddToDisplayLayer 方法');
      scene.prepare(displays, actions);
    },
    addPathToViewport(dPath: string, record: DisplayPatch & { isFill?: boolean } = {}): Display | null {
      // A path that consists of a single move draws nothing, so no display is made for it.
      if (!dPath || dPath === 'M0,0') return null;
      const { fillColor, lineColor } = context.config.displayConfig;
      const { isFill = false } = record;
      const own = { dPath, graphicX: 0, graphicY: 0, fillColor, lineColor, isFill, enableFill: isFill };
      // What the record states wins over the present display settings, since it is spread last.
      // With `{ isFill: true }` the fill is enabled as well, but `{ isFill: true, enableFill:
      // false }` keeps it disabled.
      const display = createDisplayFn(DisplayType.PATH, { ...own, ...record });
      if (!display) return null;
      addToDisplayLayer(display);
      return display;
    },
    updateNewElesOrder(displays: Display[]): void {
      let top = topOrder(scene.query());
      // Displays that already have a place keep it. If the highest order is 7, new displays with
      // 0, 3 and 0 get 8, 3 and 9.
      for (const display of displays) if (!display.zOrder) display.zOrder = ++top;
    },
    // Computed at each read, and 0 for an empty design. It has to stay a getter when the members
    // are joined, or the number would be frozen.
    get curMaxZOrder(): number {
      return topOrder(scene.query());
    },

    removeElement(display?: Display | null, deepDestroy = true, { needEmit = false } = {}): void {
      if (!display) return;
      // The record is made before the removal, because afterwards the display may be destroyed and
      // can't be read any more.
      const record = scene.record(display);
      scene.remove([display], { deepDestroy });
      if (needEmit) events.emit('DISPLAYS_REMOVED', [record]);
    },
    removeElements(
      query: DisplayQuery = 'selected',
      needRecord = false,
      needEmit = true,
      options?: RemoveOptions,
    ) {
      // With all displays as the target, the edit ends even if everything found is a part of what
      // is edited, a case in which `resolveWhole` would let it go on.
      if (query === 'all') endEdit(context, needRecord);
      // A removal without a record of its own belongs to the record that is made when the edit ends.
      const displays = needRecord ? resolveWhole(context, query) : resolveDisplays(context, query);
      // Read only now, since the steps above may have ended the edit. The check of the length is
      // needed because `every` is true for an empty list.
      const { curSubEditMode } = context.modes;
      if (curSubEditMode && displays.length > 0 && displays.every(({ isContour }) => isContour)) {
        // Removed in the same way as by the delete key: contours can only be restored by the edit of their path.
        const ids = displays.map(({ id }) => id);
        // The mode removes what is selected in it, so the contours must be selected first. Their
        // ids were collected before, for the return value.
        curSubEditMode.setSelected(displays);
        curSubEditMode.removeSelected();
        return ids;
      }
      // The options are spread last, so a value in them takes precedence over the two flags.
      return removeDisplays(context, displays, { needRecord, needEmit, ...options });
    },
    /** In a sub-edit mode, removes what is selected there. */
    removeSelected({ needEmit = true, needRecord = true } = {}): void {
      // During a sub-edit the two flags have no effect, and the plugins get no message from here.
      const { curSubEditMode } = context.modes;
      if (curSubEditMode) {
        curSubEditMode.removeSelected();
        return;
      }
      // Read before the removal, so that the message carries the tag that was set when the command
      // began.
      const { actionTag } = context.history;
      // Passes a copy, so that a change of the selection during the removal can't alter the list
      // being worked on.
      const ids = removeDisplays(context, [...selection.displays], { needEmit, needRecord });
      const data = { removeEles: ids?.map((id) => ({ id })), actionTag };
      if (ids) context.plugins.notify({ eventName: 'DISPLAYS_REMOVED', data });
    },

    createDisplayByJSON: (request: BuildRequest) => buildDisplays(context, request),
    addDisplayToContainerByJSON(
      displayJSONs: DisplayPatch[],
      { container = TargetContainer.viewport, ...options }: AddByRecordOptions = {},
    ): Display[] {
      const displays = buildDisplays(context, { ...options, displayJSONs }).sort(byOrder);
      // With a selection, the list runs from the top down: displays ordered 1, 2, 3 are passed on
      // as 3, 2, 1. `orderAddedDisplays` places the last of a list, directly above the selection,
      // and that is then the lowest one.
      if (selection.displays.length > 0) displays.reverse();
      if (container === TargetContainer.viewport) {
        // `autoSelected` stands after the options, so a caller can't have these displays selected
        // by the scene.
        scene.add(displays, { ...options, autoSelected: false });
      } else {
        // Displays for another container are prepared but not added to the design; they only go
        // into the temporary layer.
        scene.prepare(displays);
        for (const display of displays) view.tempLayer.addChild(display);
      }
      // Displays that were destroyed on the way are left out, so the result can be shorter than
      // the list of records.
      return displays.filter(({ destroyed }) => !destroyed);
    },
    replaceKComponentProcessId: (record: DisplayPatch) => replaceKComponentProcessId(record, services.newId),

    getViewportDisplayObjects,
    // A list of displays given as the scope is returned as it is, without applying the other
    // options.
    getInteractiveElements: (
      options: Omit<DisplayQueryOptions, 'scope'> & { scope?: DisplayQueryOptions['scope'] | Display[] } = {},
    ) =>
      typeof options.scope === 'object'
        ? options.scope
        : resolveDisplays(context, 'all', options as DisplayQueryOptions),
    /** The displays by their id, in drawing order. */
    queryInteractiveDisplayObjects(query: DisplayQuery): SetMultiMap<string, Display> {
      // Ids and displays share one set, so a display is found by either of them.
      const wanted = query === 'all' ? undefined : new Set<unknown>(query);
      const isWanted = (display: Display) => !wanted || wanted.has(display.id) || wanted.has(display);
      return new SetMultiMap(scene.all().filter(isWanted), ({ id }) => id);
    },
    // A given options object replaces the default as a whole; the two aren't merged.
    getDisplayJSON: (display: Display, options = { texture: false }) => scene.record(display, options),
    getMultiDisplayJSON,
    exportSelectedJSON: (options = { texture: false }) => getMultiDisplayJSON('selected', options),
  };
}
