/*
 * Opens the same SVG text of 10,000 filled paths in a canvas and, as the baseline, in bare Pixi.
 * Both sides parse the text with `parseSvg` in every run, and both end with a render whose drawing
 * calls do nothing.
 */
import { Container, Graphics, GraphicsPath } from 'pixi.js';
import { canvasReady, KCanvas } from '@/canvas';
import { parseSvg } from '@/canvas/io/svg/outside-uses';
import type { Bench } from './measure';
import { createRenderer, skipDrawing, smoothShapes } from './shape-scenes';

const PATHS = 10_000;
const SIDE = 800;
const COLORS = ['#d00000', '#3a86ff', '#2a9d8f', '#6a4c93'];

function drawing(): string {
  const paths = smoothShapes(PATHS).map((d, index) => `<path fill="${COLORS[index % 4]}" d="${d}"/>`);
  // The shapes are strewn over 300 units, so the view box fits them to 800 pixels, about 2.67 a
  // unit.
  const size = `width="${SIDE}" height="${SIDE}" viewBox="0 0 300 300"`;
  return `<svg xmlns="http://www.w3.org/2000/svg" ${size}>${paths.join('')}</svg>`;
}

export const bench: Bench = {
  title: `opening an SVG of ${PATHS.toLocaleString('en')} paths against bare Pixi`,
  limit: 2,
  rounds: 5,
  async prepare() {
    await canvasReady;
    const text = drawing();
    const renderer = await createRenderer();
    skipDrawing(renderer);
    const canvas = new KCanvas({
      appConfig: { width: SIDE, height: SIDE, resolution: 1 },
      viewportConfig: { worldWidth: 300, worldHeight: 300 },
    });
    await canvas.ready;
    // The canvas has its own renderer, which is there once `ready` has resolved.
    skipDrawing(canvas.renderer!);
    canvas.updateDisplayConfig({ viewType: 'print' });
    return {
      baseline() {
        // `drawing` writes both attributes on each path, so neither can be null here.
        const shapes = [...parseSvg(text).querySelectorAll('path')].map((path) =>
          new Graphics().path(new GraphicsPath(path.getAttribute('d')!)).fill(path.getAttribute('fill')!),
        );
        const world = new Container({ isRenderGroup: true, children: shapes });
        renderer.render(world);
        world.destroy({ children: true });
      },
      async subject() {
        // Empties the canvas first, or the paths of all runs would pile up. The baseline likewise
        // destroys its world in each run.
        canvas.removeElements('all');
        await canvas.loadResToViewport('svg', { source: parseSvg(text) });
        canvas.render();
      },
      end: () => canvas.destroy(),
    };
  },
};
