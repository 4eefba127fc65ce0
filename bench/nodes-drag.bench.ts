/*
 * Times 30 moves of a dragged node in a path of 2,000, in Node and without a real browser. The
 * press that grabs the node happens once in `prepare`, so the runs contain only moves and their
 * frames.
 */
import type { Bench } from './measure';

// The scene graph asks for it when it is imported.
globalThis.navigator ??= { userAgent: 'node' } as Navigator;

const NODES = 2000;
const MOVES = 30;
const FRAME_SHARE = 2;

export const bench: Bench = {
  title: `dragging a node of a path with ${NODES} against ${FRAME_SHARE} ms a move`,
  limit: 1,
  async prepare() {
    // A static import would run before the assignment to `navigator` above, so the driver is
    // loaded here.
    const { CanvasDriver } = await import('@/canvas/testing/driver');
    // The nodes lie on a circle around (150, 150) with radius 100. Node 0 is at (250, 150), just
    // where the press below goes.
    const points = Array.from({ length: NODES }, (_, at) => {
      const angle = (2 * Math.PI * at) / NODES;
      return `${150 + 100 * Math.cos(angle)},${150 + 100 * Math.sin(angle)}`;
    });
    const driver = new CanvasDriver().load([{ type: 'PATH', id: 'path', dPath: `M${points.join('L')}Z` }]);
    driver.canvas.updateSubEditMode('VECTOR_EDITOR', { display: 'path' });
    driver.press(250, 150);
    return {
      baseline() {
        const end = performance.now() + MOVES * FRAME_SHARE;
        // Spins for 30 * 2 = 60 ms instead of sleeping, as a clock of processor time wouldn't
        // count sleep.
        while (performance.now() < end);
      },
      subject() {
        for (let move = 1; move <= MOVES; move++) driver.move(250 + move, 150).frame();
      },
      end: () => driver.destroy(),
    };
  },
};
