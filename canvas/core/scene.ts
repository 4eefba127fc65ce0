/*
 * Holds the displays of a design and the tables for their layers and groups, and keeps these in
 * step when displays enter or leave. Adding runs in stages: prepare, enter the display layer, put
 * in order, select, announce; options can skip some of them. Removing destroys displays, while
 * cleaning up unused groups is a separate call. The effective visibility and transformability of a
 * display are derived from its own state and the entries in `layerMap` and `groupMap`, so
 * `refreshAttributes` has to run after those tables change.
 */
import type { Container } from 'pixi.js';
import { createTaggedLogger } from '@/common/log';
import type { Display } from '../displays/display';
import type { DisplayJSON, DisplayPatch } from '../vocab/display-json';
import { DisplayType } from '../vocab/display-types';
import { DisplayEvent, DrawEvent } from '../vocab/events';
import type { AddOptions, CanvasContext, CanvasScene } from './canvas-context';
import type { DisplayQueryOptions } from './canvas-options';
import { destroyEmpty } from './destroy-empty';
import { orderAddedDisplays, renumberDisplays } from './display-order';
import { collectDisplays, isInteractive, queryWorld } from './display-queries';
import { completeLateText } from './late-text';
import { createLayer, nextLayerOrder } from './layers';
import { prepareDisplay } from './prepare-display';
import { createGroupEntry, type GroupEntry, type GroupMap, type LayerMap } from './tables';

const log = createTaggedLogger('[canvas]');

/** Displays with pictures only write them into the record when asked. */
interface Recordable {
  toJSON(container: Container, options?: { texture?: boolean }): DisplayJSON;
}

/** Hooks that only some displays have for the canvas that they enter. */
interface Entering {
  getCanvasAction?(action: object): void;
  updateRelativeEleTransform?(getContainer: () => Container): void;
  updateFlattenDisplay?(part: string): void;
}

/** The displays of a design with their layers and groups; the only door through which displays come and go. */
export class Scene implements CanvasScene {
  project = {};
  layerMap: LayerMap = {};
  groupMap: GroupMap = {};
  layerNames: Record<string, string> = {};
  /**
   * Filled by `remove` with the last `isFill` of each display by id, so the value outlives the
   * display.
   */
  readonly elementsFillMap = new Map<string, { isFill: boolean }>();
  /** What displays may ask of the canvas later on. */
  canvasAction: object = {};

  constructor(private readonly context: CanvasContext) {}

  query(options?: DisplayQueryOptions): Display[] {
    return queryWorld(this.context.view, options);
  }

  /**
   * The display layer is collected first and its result is passed to the call for the temporary
   * layer, so both end up in one list.
   */
  all(): Display[] {
    const { displayLayer, tempLayer } = this.context.view;
    return collectDisplays(tempLayer, isInteractive, collectDisplays(displayLayer, isInteractive));
  }

  /**
   * Searches more widely than `all`: children and displays that aren't interactive are found too.
   */
  find(id: string): Display | undefined {
    return this.query({ scope: 'all', ids: [id], includeChildren: true, includeNotInteractive: true })[0];
  }

  record(display: Display, options: { texture?: boolean } = {}): DisplayJSON {
    return (display as Recordable).toJSON(this.context.view, options);
  }

  /**
   * Preparation covers all given displays, but selection and announcement only those that `enter`
   * accepted. Whoever sets `ignoreBeforeHook` must have called `prepare` already, or the displays
   * lack the canvas's settings and perhaps a layer entry.
   */
  add(given: Display[], options: AddOptions = {}): void {
    const { selection } = this.context;
    if (!options.ignoreBeforeHook) this.prepare(given, options.beforeActions);
    const displays = given.filter((display) => this.enter(display));
    if (!options.ignoreUpdateZOrder) {
      // Queried after entering, so the new displays are part of the order and get their numbers
      // with the others.
      const all = this.query();
      orderAddedDisplays(all, selection.displays, selection.groupTags);
      renumberDisplays(all, this.groupMap);
    }
    if (options.autoSelected ?? true) selection.select(displays.filter(({ interactive }) => interactive));
    if (!options.ignoreAfterHook) this.announceAdded(displays, options);
  }

  /** A display that can't be shown is destroyed, so that it doesn't affect the others. */
  private enter(display: Display): boolean {
    // Joins the layer before it is connected, so a failure has to undo this; `destroy` also takes
    // the display off its parent.
    this.context.view.displayLayer.addChild(display);
    try {
      this.connectToCanvas(display);
      return true;
    } catch (error) {
      log.warn('A display could not enter the canvas:', display.id, error);
      display.destroy({ children: true });
      return false;
    }
  }

  /** What a display needs before it enters any container of the canvas. */
  prepare(displays: Display[], actions: AddOptions['beforeActions'] = []): void {
    const { displayConfig } = this.context.config;
    for (const display of displays) {
      prepareDisplay(display, displayConfig);
      // Must come after `prepareDisplay`, which fills in a missing `layerTag`, and before
      // `refreshAttributes`, which looks the layer up.
      this.addLayer(display.layerTag);
      // An action without `args` gets the display itself. Given `args` replace it, and are then
      // the same for each display.
      for (const { action, args } of actions)
        (action as (...args: unknown[]) => void)(...(args ?? [display]));
    }
    this.refreshAttributes(displays);
  }

  private addLayer(tag: string | undefined): void {
    // An existing entry is left alone, so a new display doesn't reset its layer's order or
    // visibility.
    if (tag && !this.layerMap[tag]) {
      this.layerMap[tag] = createLayer(tag, nextLayerOrder(this.layerMap), this.layerNames);
    }
  }

  /**
   * Also serves callers that brought displays in without `add`. `needEmit` only governs the event
   * with the records; plugins and the thumbnail event are always notified.
   */
  announceAdded(displays: Display[], options: AddOptions = {}): void {
    const { events, plugins, id: canvasId } = this.context;
    for (const display of displays) this.followContent(display);
    // Records with pictures are costly, so they are only made if somebody listens.
    if ((options.needEmit ?? true) && events.listenerCount('NEW_DISPLAYS_ADDED') > 0) {
      const { fromProjectInit = false, formHistory = false, sourceCanvasId = '' } = options;
      const records = displays.map((display) => this.record(display, { texture: true }));
      events.emit('NEW_DISPLAYS_ADDED', records, { canvasId, fromProjectInit, formHistory, sourceCanvasId });
    }
    const ids = displays.map(({ id }) => id);
    plugins.notify({ eventName: 'NEW_DISPLAYS_ADDED', data: ids.map((id) => ({ id })) });
    events.emit('THUMBNAIL_CHANGED', ids);
  }

  /** Components have no size before their content is there. */
  connectToCanvas(display: Display & Entering): void {
    // Passes the object that `canvasAction` holds right now; a later replacement doesn't reach
    // this display.
    display.getCanvasAction?.(this.canvasAction);
    display.updateRelativeEleTransform?.(() => this.context.view);
  }

  private followContent(display: Display & Entering): void {
    display.updateFlattenDisplay?.('all');
    // A width of 0 means that the picture hasn't arrived yet. `once` is enough, as only the first
    // texture completes the display.
    if (display.type === DisplayType.BITMAP && display.getLocalBounds().width === 0)
      display.once(DisplayEvent.TEXTURE_UPDATED, () => completeLateText(this.context, display));
    if (display.type !== DisplayType.TEXT && display.type !== DisplayType.COMPONENT) return;
    // Without a record it is no change of the user: something has arrived that the display was waiting for.
    display.on(DrawEvent.CONTENT_UPDATED, (record?: unknown) => {
      if (!record) completeLateText(this.context, display);
    });
  }

  remove(displays: Display[], { deepDestroy = true }: { deepDestroy?: boolean } = {}): void {
    const { selection, view } = this.context;
    for (const display of displays) {
      // Destroying a display with its children may already have destroyed a later one in the list.
      // Displays with a `rootComponentId` are left in place.
      if (display.destroyed || display.rootComponentId) continue;
      this.elementsFillMap.set(display.id, { isFill: display.isFill });
      // Has to be read before `destroy`, which clears the display's parent.
      const { parent } = display;
      display.destroy({ children: deepDestroy });
      if (deepDestroy) destroyEmpty(parent, [view.displayLayer, view.tempLayer, view]);
    }
    // Comes after the loop, so that the selection drops all destroyed displays at once.
    selection.dropDestroyed();
  }

  /**
   * Without a second argument both states are refreshed. With only `visible` given, the lock is
   * left untouched, and the other way round. A `value` sets the display's own state; without it,
   * that state is kept and just the derived one is worked out again.
   */
  refreshAttributes(
    displays: readonly Display[],
    { visible, lock }: { visible?: { value?: boolean }; lock?: { value?: boolean } } = {
      visible: {},
      lock: {},
    },
  ): void {
    for (const display of displays) {
      const group = this.groupMap[display.groupTag];
      const layer = this.layerMap[display.layerTag ?? ''];
      const patch: DisplayPatch = {};
      if (visible) {
        patch.visibleState = visible.value ?? display.visibleState;
        // The display's own state stays apart from the result: with `visibleState` true in a
        // hidden layer, `visible` becomes false, and showing the layer again brings the display
        // back. A missing group or layer entry counts as visible.
        patch.visible = patch.visibleState && (group?.visible ?? true) && (layer?.visible ?? true);
      }
      if (lock) {
        patch.lockState = lock.value ?? display.lockState;
        // Either lock is enough: a locked display stays fixed in a free group, and a free display
        // in a group with `enableTransform` false does too.
        patch.enableTransform = !(patch.lockState || group?.enableTransform === false);
      }
      // Skips `parseJSON` if nothing would change, which is common when a whole design is
      // refreshed.
      const isNew = Object.entries(patch).some(([name, value]) => display[name as keyof Display] !== value);
      if (isNew) display.parseJSON(patch);
    }
  }

  renumber(): void {
    renumberDisplays(this.query(), this.groupMap);
  }

  /**
   * Fields of `entry` win over the present ones, and the rest is kept. The table gets a new object
   * each time, so an entry fetched earlier no longer shows the current state.
   */
  setGroup(tag: string, entry: Partial<GroupEntry> = {}): GroupEntry {
    this.groupMap[tag] = { ...(this.groupMap[tag] ?? createGroupEntry(tag)), ...entry };
    return this.groupMap[tag];
  }

  dropUnusedGroups(): void {
    // Call this after displays have been removed or regrouped; until then their tags still count
    // as used. Displays in the temporary layer keep their group alive as well.
    const used = new Set(this.all().map(({ groupTag }) => groupTag));
    for (const tag of Object.keys(this.groupMap)) if (!used.has(tag)) delete this.groupMap[tag];
    const { selection } = this.context;
    // With its tag still selected, a group that is gone would come back with the next change of the selected groups.
    if (selection.groupTags.some((tag) => !used.has(tag)))
      selection.groupTags = selection.groupTags.filter((tag) => used.has(tag));
  }
}
