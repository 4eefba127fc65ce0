import { Container } from 'pixi.js';
import type { CanvasContext } from '../../core/canvas-context';
import { readFinishedDesign } from '../../core/finished-design';
import { BitmapDisplay } from '../../displays/bitmap/bitmap-display';
import type { Display } from '../../displays/display';
import { flattenOutputElements } from '../output-displays';
import { copyDisplay } from './stage';

/**
 * Has the work, which takes its time, paint the design as it would be if the sub-edit mode ended now. While there is one
 * these are copies: the edit goes on. Pictures that lie in the design as ever come themselves, as copies would load them
 * and compute their effects anew.
 */
export async function paintFinished<T>(
  context: CanvasContext,
  work: (displays: Display[]) => Promise<T>,
): Promise<T> {
  const { modes, scene, view } = context;
  if (!modes.curSubEditMode) return work(scene.query());
  const resting = new Set(view.displayLayer.children.filter((child) => child instanceof BitmapDisplay));
  const displays = readFinishedDesign(context, () =>
    scene.query().flatMap((whole) =>
      flattenOutputElements([whole]).flatMap((display) => {
        if (resting.has(display as BitmapDisplay)) return display;
        const copy = copyDisplay(context, display);
        return copy ? Object.assign(copy, { visible: whole.visible && display.visible }) : [];
      }),
    ),
  );
  const copies = displays.filter((display) => !resting.has(display as BitmapDisplay));
  const holder = view.addChild(new Container({ children: copies, visible: false, eventMode: 'none' }));
  try {
    await Promise.all(copies.map((copy) => copy.asyncRenderComputeTask()));
    return await work(displays);
  } finally {
    holder.destroy({ children: true });
  }
}
