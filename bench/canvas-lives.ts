/*
 * Puts canvases through a short life, strictly one at a time: load 500 shapes, select ten, change
 * and undo their fill, wait for a frame, destroy. The records are built once and shared by all
 * canvases of a call.
 */
import { canvasReady, KCanvas } from '@/canvas';
import { shapeRecords, smoothShapes } from './shape-scenes';

/** One canvas after the other is drawn, edited and destroyed. */
export async function openAndDestroy(count: number): Promise<void> {
  await canvasReady;
  const records = shapeRecords(smoothShapes(500));
  for (let at = 0; at < count; at++) {
    const canvas = new KCanvas({
      appConfig: { width: 400, height: 400, resolution: 1 },
      viewportConfig: { worldWidth: 300, worldHeight: 300 },
    });
    await canvas.ready;
    document.body.append(canvas.view!);
    canvas.start();
    canvas.selected = canvas.addDisplayToContainerByJSON(records).slice(0, 10);
    canvas.updateSelectedAttributes({ isFill: true });
    canvas.undo();
    // Gives the started canvas the chance of a frame before it is destroyed.
    await new Promise((resolve) => requestAnimationFrame(resolve));
    canvas.destroy();
  }
}
