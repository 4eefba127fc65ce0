/*
 * Measures the script time of dragging 1,000 selected shapes. The subject sends pointer events to
 * a real canvas and renders after each move; the baseline sets the position of as many bare Pixi
 * shapes and renders them. Drawing calls are switched off on both renderers, and both scenes are
 * built in `prepare`, outside the measured functions.
 */
import { Container } from 'pixi.js';
import { canvasReady, KCanvas } from '@/canvas';
import type { Bench } from './measure';
import { bareShapes, createRenderer, shapeRecords, skipDrawing, smoothShapes } from './shape-scenes';

const SHAPES = 1000;
const FRAMES = 100;

/**
 * Shared by all phases, so that down, move and cancel come from one and the same pointer.
 */
const HAND = {
  pointerId: 1,
  pointerType: 'mouse',
  button: 0,
  shiftKey: false,
  ctrlKey: false,
  altKey: false,
  metaKey: false,
} as const;

/** From the pointer's move to the drawn frame, with a host that listens. */
async function canvasDrag(texts: string[]): Promise<() => void> {
  await canvasReady;
  const canvas = new KCanvas({
    appConfig: { width: 400, height: 400, resolution: 1 },
    viewportConfig: { worldWidth: 300, worldHeight: 300 },
  });
  await canvas.ready;
  canvas.start();
  canvas.on('SELECT_OBJECT_TRANSFORMERED', () => {});
  skipDrawing(canvas.renderer!);
  canvas.addDisplayToContainerByJSON(shapeRecords(texts), { fromProjectInit: true });
  canvas.selectAll();
  canvas.render();
  const from = canvas.transformer.groupBounds.center;
  return () => {
    canvas.pointers.handle({ ...HAND, phase: 'down' }, from);
    for (let frame = 0; frame < FRAMES; frame++) {
      // The pointer stays at least 10 away from its start in both directions, and each frame
      // differs from the one before: frame 25 lies at +15 and +35.
      const to = { x: from.x + 10 + (frame % 20), y: from.y + 10 + (frame % 30) };
      canvas.pointers.handle({ ...HAND, phase: 'move' }, to);
      canvas.pointers.flush();
      canvas.render();
    }
    // Checked while the pointer is still down, as the cancel below ends the gesture and lets the
    // next run start with a new down.
    if (canvas.input.path !== 'root.select.moving') throw new Error('Nothing was dragged');
    canvas.pointers.handle({ ...HAND, phase: 'cancel' }, from);
  };
}

export const bench: Bench = {
  title: `script time of ${FRAMES} frames in which ${SHAPES.toLocaleString('en')} selected shapes are dragged, against bare Pixi`,
  limit: 1.5,
  async prepare() {
    const texts = smoothShapes(SHAPES);
    const renderer = await createRenderer();
    skipDrawing(renderer);
    const world = bareShapes(texts);
    const stage = new Container({ children: [world] });
    renderer.render(stage);
    const baseline = () => {
      for (let frame = 0; frame < FRAMES; frame++) {
        // Every shape is moved by itself, not their parent, as a drag changes each selected shape.
        for (const shape of world.children) shape.position.set(frame % 20, frame % 30);
        renderer.render(stage);
      }
    };
    return { baseline, subject: await canvasDrag(texts) };
  },
};
