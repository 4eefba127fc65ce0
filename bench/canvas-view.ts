import { canvasReady, KCanvas } from '@/canvas';
import type { Bench, Contest } from './measure';
import { plainScript } from './plain-script';
import { shapeRecords, skipDrawing, smoothShapes } from './shape-scenes';

const FRAMES = 2000;
const SIDE = 400;
const ROUNDS = 20;

/** A frame of a screen with 120 Hz, on a phone that is six times slower than this computer. */
const FRAME_MS = 1000 / 120 / 6;

type Frames = (view: { x: number; y: number; zoom: number }) => void;

function run(frames: Frames, isZoomed: boolean): void {
  for (let frame = 0; frame < FRAMES; frame++) {
    frames({ x: frame % 20, y: frame % 30, zoom: isZoomed ? 1 + (frame % 40) / 20 : 1 });
  }
}

/** A whole canvas: grid, a selection, a host and a plugin that listen. */
async function wholeCanvas(texts: string[]): Promise<{ frames: Frames; canvas: KCanvas }> {
  const canvas = new KCanvas({
    appConfig: { width: SIDE, height: SIDE, resolution: 1, antialias: false },
    viewportConfig: { worldWidth: 300, worldHeight: 300 },
  });
  await canvas.ready;
  skipDrawing(canvas.renderer!);
  const displays = canvas.addDisplayToContainerByJSON(shapeRecords(texts));
  canvas.selected = displays.slice(0, 100);
  let heard = 0;
  canvas.on('MOVED', () => heard++);
  canvas.on('ZOOMED', () => heard++);
  canvas.registerPlugin({
    name: 'listener',
    onViewportMove: () => heard++,
    onViewportScale: () => heard++,
  });
  canvas.start();
  const frames: Frames = ({ x, y, zoom }) => {
    canvas.viewport.updatePosition(x, y);
    if (zoom !== canvas.viewportScaled) canvas.zoomPercent(zoom, false);
    canvas.render();
  };
  return { frames, canvas };
}

interface ViewCase {
  shapes: number;
  isZoomed: boolean;
  /**
   * The share of a frame that the scripts may take, in per cent: the rest is for the graphics card and the page around the
   * canvas.
   */
  share: number;
}

export function viewBench({ shapes, isZoomed, share }: ViewCase): Bench {
  const what = `${FRAMES.toLocaleString('en')} ${isZoomed ? 'panned and zoomed' : 'panned'} frames, ${shapes.toLocaleString('en')} shapes`;
  const rival = `plain script for ${share} % of a 120 Hz frame on a phone 6 times slower`;
  return {
    title: `script time of ${what}, against ${rival}`,
    limit: 1,
    rounds: ROUNDS,
    async prepare(): Promise<Contest> {
      await canvasReady;
      const texts = smoothShapes(shapes);
      const { frames, canvas } = await wholeCanvas(texts);
      return {
        baseline: plainScript((FRAMES * share * FRAME_MS) / 100),
        subject: () => run(frames, isZoomed),
        end: () => canvas.destroy(),
      };
    },
  };
}
