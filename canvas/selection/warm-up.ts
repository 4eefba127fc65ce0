import type { CanvasContext } from '../core/canvas-context';
import { calculateSelectedBox } from '../displays/display-bounds';
import { pickAt } from './select';
import { selectWithGroups } from './units';

const MANY = 1000;
const ROUNDS = 3;

/** Among thousands of displays the first tap would wait for the compiler: the frame after they were loaded does it. */
export function warmUpPicking(context: CanvasContext): void {
  context.events.once('THUMBNAIL_CHANGED', (ids) => {
    if (ids.length < MANY) return;
    context.services.nextFrame(() => {
      const { selection, view } = context;
      for (let round = 0; round < ROUNDS && !view.destroyed; round++) {
        const [display] = selection.targets();
        if (!display) return;
        // There is something to hit, to compare and to measure.
        const { center } = calculateSelectedBox([display], 0);
        pickAt(context, view.toWorld(center));
        selectWithGroups([display], []);
      }
    });
  });
}
