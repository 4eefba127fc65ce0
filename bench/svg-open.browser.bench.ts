import { canvasReady, KCanvas } from '@/canvas';
import { parseSvg } from '@/canvas/io/svg/outside-uses';
import type { Bench } from './measure';
import { skipDrawing, smoothShapes } from './shape-scenes';

const PATHS = 10_000;
const SIDE = 800;
const COLORS = ['#d00000', '#3a86ff', '#2a9d8f', '#6a4c93'];

function drawing(): string {
  const paths = smoothShapes(PATHS).map((d, index) => `<path fill="${COLORS[index % 4]}" d="${d}"/>`);
  const size = `width="${SIDE}" height="${SIDE}" viewBox="0 0 300 300"`;
  return `<svg xmlns="http://www.w3.org/2000/svg" ${size}>${paths.join('')}</svg>`;
}

export const bench: Bench = {
  title: `opening an SVG of ${PATHS.toLocaleString('en')} paths against the browser's own parsing and drawing`,
  limit: 3,
  rounds: 5,
  async prepare() {
    await canvasReady;
    const text = drawing();
    const paper = new OffscreenCanvas(SIDE, SIDE).getContext('2d', { willReadFrequently: true })!;
    const canvas = new KCanvas({
      appConfig: { width: SIDE, height: SIDE, resolution: 1 },
      viewportConfig: { worldWidth: 300, worldHeight: 300 },
    });
    await canvas.ready;
    skipDrawing(canvas.renderer!);
    canvas.updateDisplayConfig({ viewType: 'print' });
    return {
      async baseline() {
        const image = new Image();
        image.src = URL.createObjectURL(new Blob([text], { type: 'image/svg+xml' }));
        await image.decode();
        paper.drawImage(image, 0, 0);
        // Drawing waits until somebody looks.
        paper.getImageData(0, 0, 1, 1);
        URL.revokeObjectURL(image.src);
      },
      async subject() {
        canvas.removeElements('all');
        await canvas.loadResToViewport('svg', { source: parseSvg(text) });
        canvas.render();
      },
      end: () => canvas.destroy(),
    };
  },
};
