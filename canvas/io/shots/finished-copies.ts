import { Container } from 'pixi.js';
import type { CanvasContext } from '../../core/canvas-context';
import { readFinishedDesign } from '../../core/finished-design';
import type { Display } from '../../displays/display';
import { flattenOutputElements } from '../output-displays';
import { copyDisplay } from './stage';

/**
 * Has the work, which takes its time, paint the design as it would be if the sub-edit mode ended now. While there is one
 * these are copies: the edit goes on.
 */
export async function paintFinished<T>(
  context: CanvasContext,
  work: (displays: Display[]) => Promise<T>,
): Promise<T> {
  const { modes, scene, view } = context;
  if (!modes.curSubEditMode) return work(scene.query());
  const copies = readFinishedDesign(context, () =>
    scene.query().flatMap((whole) =>
      flattenOutputElements([whole]).flatMap((display) => {
        const copy = copyDisplay(context, display);
        return copy ? Object.assign(copy, { visible: whole.visible && display.visible }) : [];
      }),
    ),
  );
  const holder = view.addChild(new Container({ children: copies, visible: false, eventMode: 'none' }));
  try {
    await Promise.all(copies.map((copy) => copy.asyncRenderComputeTask()));
    return await work(copies);
  } finally {
    holder.destroy({ children: true });
  }
}
