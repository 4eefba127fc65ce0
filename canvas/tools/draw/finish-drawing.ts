import type { CanvasContext } from '../../core/canvas-context';
import type { Display } from '../../displays/display';
import { MIN_DRAWN_PIXELS } from '../../vocab/constants';

/** Called when a tool has finished a display. A tiny one comes from a tap and is removed. */
export function handleDrawDisplayDone(context: CanvasContext, display: Display): void {
  const { changes, events, modes, scene, view } = context;
  modes.drawn = undefined;
  const { width, height } = view.getGroupBounds([display]);
  // Written in this way as the size of an empty shape may be NaN.
  const isDrawn = width >= MIN_DRAWN_PIXELS || height >= MIN_DRAWN_PIXELS;
  if (isDrawn) changes.run({ type: 'add', displays: [display] }, () => scene.add([display]));
  else display.destroy({ children: true });
  events.emit('DRAW_DISPLAY_DONE');
}
