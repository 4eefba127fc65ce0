/*
 * Maps request names to small handlers that work on the canvas context. Some only pass their data
 * on, to the plugins by `notify` or to the host by `events`, while others act on the transformer,
 * the view or the options directly. Handlers return nothing, so results reach a caller through
 * messages or callbacks.
 */
import type { CanvasContext, CanvasTransformer } from '../core/canvas-context';
import type { CanvasOptions } from '../core/canvas-options';
import { requestTable } from '../core/canvas-request';
import type { Size } from '../geometry/types';
import { SubEditMode } from '../vocab/tools';
import { GuideLineMessage, GuideLineModel } from './guide-lines';
import { trackVectorEditor } from './vector-tracking';

/** Passes the message on to the plugins, under the same name. */
const relay = (eventName: string) => ({
  run({ plugins }: CanvasContext, data: unknown) {
    plugins.notify({ eventName, data });
  },
});

/** Requests for the canvas's own tools, such as the selection's box, guide lines and zoom, and for reports to the host. */
export const toolRequests = requestTable({
  TRANSFORMER_CHANGE_VISIBLE: {
    run({ selection: { transformer } }, isVisible: unknown) {
      if (typeof isVisible !== 'boolean') return;
      transformer.visible = isVisible;
      // The box is measured anew when it is shown again, as the selection may have changed while
      // it was hidden.
      if (isVisible) transformer.updateGroupBounds();
    },
  },
  TRANSFORMER_SET_LIMTT_SIZE: {
    run({ selection }, { width, height }: Size) {
      // Does nothing for a transformer that has no such method.
      (selection.transformer as Limited).setLimitSize?.(width, height);
    },
  },
  TRANSFORMER_CHANGE_SIZE: relay('TRANSFORMER_CHANGE_SIZE'),
  TRANSFORMER_SIZE_CHANGED: {
    run({ events }, data: unknown) {
      events.emit('TRANSFORMER_SIZE_CHANGED', { data });
    },
  },
  /** The handle is a plugin that listens to this message. Without it, there is nothing to hide. */
  TEXT_CURVE_CHANGE_VISIBLE: {
    run({ plugins }, isVisible: unknown) {
      // The plugin hides its handle for all data but `true`, so without this check a missing
      // argument would hide it.
      if (typeof isVisible !== 'boolean') return;
      plugins.notify({ eventName: 'TEXT_CURVE_CHANGE_VISIBLE', data: isVisible });
    },
  },

  UPDATE_INTERNAL_DATA: {
    run({ modes, plugins, scene, selection }, data?: { model?: GuideLineModel }) {
      // In the vector editor the data goes to the plugins untouched. Everywhere else, the request
      // becomes a switch of the guide line model.
      if (modes.curSubEditModeName === SubEditMode.VECTOR_EDITOR) {
        plugins.notify({ eventName: 'UPDATE_INTERNAL_DATA', data });
        return;
      }
      const usual = plugins.find('TangentLineViewPlugin')
        ? GuideLineModel.TANGENT_LINE
        : GuideLineModel.NORMAL;
      const selected = [...selection.displays];
      const taken = new Set(selected);
      // All displays that are not selected, as candidates to snap to. Only an explicit `snapAble:
      // false` leaves one out; a display without the property stays in.
      const unSelected = scene
        .all()
        .filter((display) => !taken.has(display) && (display as { snapAble?: boolean }).snapAble !== false);
      const model = data?.model ?? usual;
      plugins.notify({ eventName: GuideLineMessage.TOGGLE_MODEL, data: { model, selected, unSelected } });
    },
  },
  CLEAR_LINE: relay('CLEAR_LINE'),

  SET_ZOOM: {
    run(
      { plugins, view },
      { scaled, center = true, withEmit }: { scaled: number; center?: boolean; withEmit?: boolean },
    ) {
      // With `center` false, the view's own x and y are handed over as the point to zoom at. The
      // plugins are told afterwards, so they find the new zoom.
      view.zoomAt(scaled, center ? undefined : { x: view.x, y: view.y }, withEmit ? 'manual' : undefined);
      if (withEmit) plugins.notify({ eventName: 'ZOOM_CHANGE' });
    },
  },
  SET_MIN_SCALED: {
    run({ events }, data: unknown) {
      events.emit('SET_MIN_SCALED', { data });
    },
  },

  CANVAS_CONFIG: {
    run({ options }, { cb }: { cb(options: CanvasOptions): void }) {
      // The callback gets the canvas's own options object and not a copy, so what it changes there
      // changes the canvas's options.
      cb(options);
    },
  },
  EVENT_TRACKING: {
    run({ options }, { eventName, ...data }: { eventName: string } & Record<string, unknown>) {
      // The name picks the host's callback and the rest becomes its data: `anchorTypeChanged` with
      // a `type` calls `onAnchorTypeChange(type)`. Names that aren't in the table are ignored.
      trackVectorEditor(options, eventName, data);
    },
  },
  CUTTING_LINE: {
    run({ events }) {
      events.emit('PLUGIN_EVENT', { type: 'CUTTING_LINE' });
    },
  },
});

type Limited = CanvasTransformer & { setLimitSize?(width: number, height: number): void };
