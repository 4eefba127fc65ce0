import type { CanvasContext } from '../../core/canvas-context';
import type { Display } from '../../displays/display';
import { MIN_DRAWN_PIXELS } from '../../vocab/constants';

/** A tool has finished a display. What is smaller than a tap was one, and leaves nothing. */
export function handleDrawDisplayDone(context: CanvasContext, display: Display): void {
  const { changes, events, modes, scene, view } = context;
  modes.drawn = undefined;
  const { width, height } = view.getGroupBounds([display]);
  // Asked this way round: a shape without any size may measure as no number.
  const isDrawn = width >= MIN_DRAWN_PIXELS || height >= MIN_DRAWN_PIXELS;
  if (isDrawn) changes.run({ type: 'add', displays: [display] }, () => scene.add([display]));
  else display.destroy({ children: true });
  events.emit('DRAW_DISPLAY_DONE');
}
