/*
 * Pans a finished scene of 2,000 paths for 5,000 frames, once with bare Pixi shapes and once with
 * the canvas's displays. `pan` is given the container and returns the loop to measure.
 */
import { Container } from 'pixi.js';
import type { Bench } from './measure';
import { bareShapes, createRenderer, displayShapes, smoothShapes } from './shape-scenes';

const SHAPES = 2000;
const FRAMES = 5000;

export const bench: Bench = {
  title: `script time of ${FRAMES.toLocaleString('en')} panned frames with ${SHAPES.toLocaleString('en')} paths against bare Pixi`,
  limit: 1.4,
  async prepare() {
    const renderer = await createRenderer();
    const pan = (world: Container) => {
      const stage = new Container({ children: [world] });
      // The first render prepares the scene, which would otherwise count in the first run.
      renderer.render(stage);
      return () => {
        for (let frame = 0; frame < FRAMES; frame++) {
          // Only the container moves. Frame 45 puts it at (5, 15).
          world.position.set(frame % 20, frame % 30);
          renderer.render(stage);
        }
      };
    };
    const texts = smoothShapes(SHAPES);
    return { baseline: pan(bareShapes(texts)), subject: pan(displayShapes(texts)) };
  },
};
