import { Container } from 'pixi.js';
import type { CanvasContext } from '../../core/canvas-context';
import { byOrder } from '../../core/display-order';
import { readFinishedDesign } from '../../core/finished-design';
import { BitmapDisplay } from '../../displays/bitmap/bitmap-display';
import type { Display } from '../../displays/display';
import { flattenOutputElements, whenComplete } from '../output-displays';
import { copyDisplay } from './stage';

/**
 * Runs `work`, which may take long, with the displays to paint, from the bottom up. During an edit it gets copies in the
 * state that they would have if the edit ended now, while the edit goes on. Pictures outside of the edit aren't copied, as
 * copies would have to load them and compute their effects again.
 */
export async function paintFinished<T>(
  context: CanvasContext,
  work: (displays: Display[]) => Promise<T>,
): Promise<T> {
  const { modes, scene, view } = context;
  const fromBottom = () => scene.query().sort(byOrder);
  if (!modes.curSubEditMode) await whenComplete(scene.query());
  // An edit may have begun meanwhile.
  if (!modes.curSubEditMode) return work(fromBottom());
  const resting = new Set(view.displayLayer.children.filter((child) => child instanceof BitmapDisplay));
  const displays = readFinishedDesign(context, () =>
    fromBottom().flatMap((whole) =>
      flattenOutputElements([whole]).flatMap((display) => {
        if (resting.has(display as BitmapDisplay)) return display;
        const copy = copyDisplay(context, display);
        return copy ? Object.assign(copy, { visible: whole.visible }) : [];
      }),
    ),
  );
  const copies = displays.filter((display) => !resting.has(display as BitmapDisplay));
  const holder = view.addChild(new Container({ children: copies, visible: false, eventMode: 'none' }));
  try {
    await whenComplete(displays);
    return await work(displays);
  } finally {
    holder.destroy({ children: true });
  }
}
