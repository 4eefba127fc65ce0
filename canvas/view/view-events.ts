/*
 * Connects the signals of the viewport to the selection, the plugins and the host's events. On
 * moves and zooms the selection frame follows first, so listeners find it in its new place.
 */
import type { CanvasContext } from '../core/canvas-context';
import { endEdit } from '../core/end-edit';
import type { Point } from '../geometry/types';
import { PositionPickEvent } from '../vocab/events';
import { ViewStep } from './camera';
import { type CanvasViewport, LAYER_CLEARED, LAYER_CLEARING } from './viewport';

/** Tells the plugins and the host when the view moves. */
export function reportView(context: CanvasContext, view: CanvasViewport): void {
  const { events, plugins, selection } = context;
  view.on(ViewStep.MOVED, () => {
    selection.transformer.followView();
    plugins.call('onViewportMove', view);
    events.emit('MOVED');
  });
  view.on(ViewStep.MOVED_END, () => events.emit('MOVED_END'));
  view.on(ViewStep.ZOOMED, () => {
    selection.transformer.followView();
    // Beyond the zoom limits the frame still follows, but nobody else is told.
    if (view.zoom < view.minScale || view.zoom > view.maxScale) return;
    plugins.call('onViewportScale', view);
    events.emit('ZOOMED', view.zoom);
  });
  // The edit has to end while its display still exists. Destroyed displays can leave the selection
  // only afterwards.
  view.on(LAYER_CLEARING, () => endEdit(context));
  view.on(LAYER_CLEARED, () => selection.dropDestroyed());
  view.on(PositionPickEvent.GET_POSITION, (point: Point) => events.emit('GET_POSITION', point));
  view.on(ViewStep.ZOOMED_END, () => {
    plugins.call('onViewportScaleEnd', view);
    events.emit('ZOOMED_END');
  });
}
