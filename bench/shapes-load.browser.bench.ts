/*
 * Times a whole life of 5,000 shapes: making them from their data, rendering them once and
 * destroying them. `load` wraps either maker in the same steps, so the two sides differ only in
 * how the shapes are made.
 */
import type { Bench } from './measure';
import { bareShapes, createRenderer, displayShapes, smoothShapes } from './shape-scenes';

const SHAPES = 5000;

export const bench: Bench = {
  title: `loading and drawing ${SHAPES.toLocaleString('en')} displays from their records against bare Pixi`,
  limit: 1.3,
  async prepare() {
    const renderer = await createRenderer();
    const texts = smoothShapes(SHAPES);
    const load = (make: typeof bareShapes) => () => {
      const world = make(texts);
      renderer.render(world);
      world.destroy({ children: true });
    };
    return { baseline: load(bareShapes), subject: load(displayShapes) };
  },
};
