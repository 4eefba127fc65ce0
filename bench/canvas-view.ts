import { Container, Graphics } from 'pixi.js';
import { canvasReady, KCanvas } from '@/canvas';
import type { Bench, Contest } from './measure';
import { bareShapes, createRenderer, shapeRecords, skipDrawing, smoothShapes } from './shape-scenes';

const FRAMES = 200;
const SIDE = 400;
/** So few milliseconds are easily disturbed: many rounds, of which one isn't. */
const ROUNDS = 60;
const HANDLES = 9;

/** A frame of a screen with 120 Hz, on a phone that is six times slower than this computer. */
const FRAME_MS = 1000 / 120 / 6;
/** What of it the scripts may take: the rest is for the graphics card and the page around the canvas. */
const SHARE = 0.02;

type Frames = (view: { x: number; y: number; zoom: number }) => void;

function run(frames: Frames, isZoomed: boolean): void {
  for (let frame = 0; frame < FRAMES; frame++) {
    frames({ x: frame % 20, y: frame % 30, zoom: isZoomed ? 1 + (frame % 40) / 20 : 1 });
  }
}

/** A grid, the shapes, and a box with its handles: what a page would write that only shows them. */
async function barePixi(texts: string[]): Promise<Frames> {
  const renderer = await createRenderer();
  skipDrawing(renderer);
  const world = bareShapes(texts);
  const grid = new Graphics();
  for (let at = 10; at < 300; at += 10) grid.moveTo(at, 0).lineTo(at, 300).moveTo(0, at).lineTo(300, at);
  world.addChildAt(grid.stroke({ color: 0, pixelLine: true }), 0);
  const handles = Array.from({ length: HANDLES }, (_, at) =>
    new Graphics({ x: 20 * at }).rect(-4, -4, 8, 8).fill(0xffffff).stroke({ color: 0, width: 1 }),
  );
  const box = new Container({ isRenderGroup: true, children: handles });
  const stage = new Container({ children: [world, box] });
  renderer.render(stage);
  return ({ x, y, zoom }) => {
    world.position.set(x, y);
    world.scale.set(zoom);
    box.position.set(x, y);
    renderer.render(stage);
  };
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
   * Of the time that bare Pixi takes, some microseconds: grid, design and box are layers of their own here, and each costs
   * one more. Without it a share of a phone's frame counts.
   */
  limit?: number;
}

export function viewBench({ shapes, isZoomed, limit }: ViewCase): Bench {
  const what = `${FRAMES} ${isZoomed ? 'panned and zoomed' : 'panned'} frames, ${shapes.toLocaleString('en')} shapes`;
  const rival = limit ? 'bare Pixi' : `${100 * SHARE} % of a 120 Hz frame on a phone 6 times slower`;
  return {
    title: `script time of ${what}, against ${rival}`,
    limit: limit ?? 1,
    rounds: ROUNDS,
    async prepare(): Promise<Contest> {
      await canvasReady;
      const texts = smoothShapes(shapes);
      const bare = limit && (await barePixi(texts));
      const { frames, canvas } = await wholeCanvas(texts);
      return {
        baseline: () => (bare ? run(bare, isZoomed) : { ms: FRAMES * SHARE * FRAME_MS }),
        subject: () => run(frames, isZoomed),
        end: () => canvas.destroy(),
      };
    },
  };
}
