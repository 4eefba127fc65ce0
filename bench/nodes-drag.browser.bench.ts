/*
 * Times the dragging of a node in Chromium, including the script work of rendering each frame. The
 * baseline is 30 * 0.18 = 5.4 ms of plain script. As the drag starts in `prepare` and no run ends
 * it, each run moves the same node from x = 251 to 280 again.
 */
import { CanvasDriver } from '@/canvas/testing/driver';
import type { Bench } from './measure';
import { plainScript } from './plain-script';
import { skipDrawing } from './shape-scenes';

const NODES = 2000;
const MOVES = 30;
const FRAME_SHARE = 0.18;

export const bench: Bench = {
  title: `dragging a node of a path with ${NODES}, and its frames, against ${FRAME_SHARE} ms of plain script a move`,
  limit: 1,
  rounds: 60,
  async prepare() {
    // Node 0 of this circle is at (250, 150), where the press must hit it.
    const points = Array.from({ length: NODES }, (_, at) => {
      const angle = (2 * Math.PI * at) / NODES;
      return `${150 + 100 * Math.cos(angle)},${150 + 100 * Math.sin(angle)}`;
    });
    const driver = new CanvasDriver().load([{ type: 'PATH', id: 'path', dPath: `M${points.join('L')}Z` }]);
    const { canvas } = driver;
    // The renderer has to exist before its drawing can be skipped.
    await canvas.ready;
    canvas.start();
    skipDrawing(canvas.renderer!);
    canvas.updateSubEditMode('VECTOR_EDITOR', { display: 'path' });
    driver.press(250, 150);
    return {
      baseline: plainScript(MOVES * FRAME_SHARE),
      subject() {
        for (let move = 1; move <= MOVES; move++) {
          driver.move(250 + move, 150).frame();
          // Renders at once, so that the frame's script falls into the measured time of its move.
          canvas.render();
        }
      },
      end: () => driver.destroy(),
    };
  },
};
