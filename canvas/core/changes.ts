/*
 * Wraps a piece of work on displays so that plugins hear of it before and after, and host events
 * and a history record follow once it is done. Calls of `run` may nest: an inner one hands its
 * displays to the one around it, and only the outermost announces and records. The field `inner`
 * carries that set from one level to the next. `step` and `announce` send the same events without
 * touching the history, for a drag under way or a change that needs no undo.
 */
import type { Display } from '../displays/display';
import type { DisplayJSON } from '../vocab/display-json';
import type { CanvasChanges, CanvasContext, Change } from './canvas-context';
import type { ChangedAttributes } from './canvas-events';
import { notifyOperation } from './operation-notice';

/** Every change of a design goes through here: plugins and host hear of it, and it becomes a step of undo. */
export class Changes implements CanvasChanges {
  /** The displays of the changes inside of the one that is under way. */
  private inner: Set<Display> | undefined;

  constructor(private readonly context: CanvasContext) {}

  /**
   * The work must be synchronous, as the displays are collected and announced as soon as it
   * returns. If it throws, the "after" notice, the events and the record are all left out, and the
   * error reaches the caller.
   */
  run<T>(change: Change, work: (actionTag: string) => T): T {
    const outer = this.inner;
    const inner = new Set<Display>();
    const { actionTag } = this.context.history;
    this.inner = inner;
    let result: T;
    try {
      this.notifyOperation(change, 'before', actionTag);
      result = work(actionTag);
      this.notifyOperation(change, 'after', actionTag);
    } finally {
      // Restored even after an error, or later changes would count as nested and never be
      // recorded.
      this.inner = outer;
    }
    // Read only after the work, so a `displays` function can return what the work has just
    // created.
    const displays = this.displaysOf(change, inner);
    this.notifyAttributes(change, displays, actionTag);
    if (outer) {
      for (const display of displays) outer.add(display);
      return result;
    }
    this.announceAndRecord(change, displays, actionTag);
    return result;
  }

  /**
   * Announces without commit or record, so it can run many times during a drag.
   */
  step(attributes: ChangedAttributes, extra?: Record<string, unknown>): void {
    const { displays } = this.context.selection;
    this.announceStep(attributes, () => this.records(displays), extra);
  }

  announce(attributes: ChangedAttributes, records: () => DisplayJSON[]): void {
    this.announceStep(attributes, records);
    this.commit(attributes, records);
  }

  private displaysOf({ displays }: Change, inner: Set<Display>): Display[] {
    const own = typeof displays === 'function' ? displays() : (displays ?? this.context.selection.displays);
    // With own displays A and B, and B and C from nested changes, C being destroyed by now, this
    // gives A and B.
    return [...new Set([...own, ...inner])].filter(({ destroyed }) => !destroyed);
  }

  private notifyOperation({ operation }: Change, phase: 'before' | 'after', actionTag: string): void {
    if (operation) notifyOperation(this.context.plugins, operation.type, operation, { phase, actionTag });
  }

  private notifyAttributes({ attributes, options }: Change, displays: Display[], actionTag: string): void {
    // Keywords such as "zOrder" carry no values that could be passed on for each display.
    if (typeof attributes !== 'object') return;
    const { isApply = true, action = null } = options ?? {};
    const displayInfo = displays.map(({ id }) => ({ id, attr: attributes }));
    const data = { displayInfo, options: { isApply, actionTag, action } };
    this.context.plugins.notify({ eventName: 'DISPLAY_ATTR_CHANGED', data });
  }

  private announceAndRecord(change: Change, displays: Display[], actionTag: string): void {
    const { attributes, effectData, needEmit = true, needRecord = true, transform } = change;
    const isAnnounced = needEmit && attributes !== undefined;
    const records = () => this.records(displays, { texture: !!effectData?.texture });
    // A transform gets only the commit here, not a step.
    if (isAnnounced && !transform) {
      this.announceStep(attributes, records, change.commit);
      this.commit(attributes, records, change.commit);
    }
    // Stays undefined without a record, and `onTransformerCommit` then gets no id.
    const log = needRecord ? this.record(change, displays, actionTag) : undefined;
    if (!transform) return;
    // Told only after the record was made, as the host asks at once whether this can be undone.
    if (isAnnounced) this.commit(attributes, records, change.commit);
    const { plugins, selection } = this.context;
    if (!plugins.has('onTransformerCommit')) return;
    const commit = { log: { id: log }, selectedJSON: records(), type: transform };
    plugins.call('onTransformerCommit', selection.transformer, commit);
  }

  /** Records are made only when somebody listens: they would slow down the drag of many displays. */
  private announceStep(
    attributes: ChangedAttributes,
    records: () => DisplayJSON[],
    extra?: Record<string, unknown>,
  ): void {
    const { events, plugins, selection } = this.context;
    // Comes first, so that listeners find the box already fitting the changed displays.
    selection.transformer.updateGroupBounds();
    if (events.listenerCount('SELECT_OBJECT_TRANSFORMERED') > 0 || plugins.has('onTransformerChange')) {
      let made: DisplayJSON[] | undefined;
      // Most listeners don't read them.
      const get = () => (made ??= records());
      // The getter is enumerable, so spreading or serialising the object makes the records, too.
      // Both receivers share one result.
      const withRecords = <T extends object>(target: T) =>
        Object.defineProperty(target, 'selectedJSON', { get, enumerable: true }) as T & {
          selectedJSON: DisplayJSON[];
        };
      const payload = selection.payload({ texture: attributes === 'texture' });
      events.emit('SELECT_OBJECT_TRANSFORMERED', payload, attributes, withRecords({ ...extra }));
      const change = { changeAttrs: attributes, formTransformer: !!extra?.fromTransformer };
      plugins.call('onTransformerChange', selection.transformer, withRecords(change));
    }
    // Names the selected displays, which can differ from those that the change was about.
    events.emit('THUMBNAIL_CHANGED', selection.ids, attributes);
  }

  private commit(
    changedAttr: ChangedAttributes,
    records: () => DisplayJSON[],
    more?: Record<string, unknown>,
  ): void {
    const { events, selection } = this.context;
    if (events.listenerCount('SELECTED_TRANSFORM_COMMIT') === 0) return;
    // `more` comes last, so its fields win over the two before it.
    const extra = { changedAttr, selectedJSON: records(), ...more };
    events.emit('SELECTED_TRANSFORM_COMMIT', selection.payload(), extra);
  }

  /** The id under which the host keeps the record, as soon as it says so. */
  private record({ type, transform, record, effectData }: Change, displays: Display[], actionTag: string) {
    const props = typeof record === 'function' ? record() : record;
    // The function given to the promise runs at once, so the history has been called when this
    // returns; only the id comes later.
    return new Promise<string>((callback) => {
      this.context.history.record(displays, props, {
        type: type ?? transform,
        actionTag,
        effectData,
        callback,
      });
    });
  }

  private records(displays: readonly Display[], options?: { texture: boolean }): DisplayJSON[] {
    return displays.map((display) => this.context.scene.record(display, options));
  }
}
