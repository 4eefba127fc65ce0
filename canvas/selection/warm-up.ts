import type { CanvasContext } from '../core/canvas-context';
import { calculateSelectedBox } from '../displays/display-bounds';
import { pickAt } from './select';
import { selectWithGroups } from './units';

const MANY = 1000;
const ROUNDS = 3;

/**
 * Runs the picking code once, in the frame after thousands of displays were loaded. Otherwise the user's first tap would
 * have to wait for the browser to compile it.
 */
export function warmUpPicking(context: CanvasContext): void {
  context.events.once('THUMBNAIL_CHANGED', (ids) => {
    if (ids.length < MANY) return;
    context.services.nextFrame(() => {
      const { selection, view } = context;
      for (let round = 0; round < ROUNDS && !view.destroyed; round++) {
        const [display] = selection.targets();
        if (!display) return;
        // Picks a real display, so that all functions run.
        const { center } = calculateSelectedBox([display], 0);
        pickAt(context, view.toWorld(center));
        selectWithGroups([display], []);
      }
    });
  });
}
