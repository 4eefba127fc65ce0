import { createTaggedLogger } from '@/common/log';
import type { Rect } from '../../geometry/types';
import { type PixelTiles, readTiles, readTilesInSlices, writeTiles } from './pixel-tiles';

const log = createTaggedLogger('[ ImageProcess ]');

type Draw = () => Rect | undefined;

/** Where the pixels of the steps are kept: here, or by the host, which answers later. */
export interface PixelStore {
  /** The opening state. It stays here. */
  first(): unknown;
  /** The same of a photo, while taps get through. */
  firstInSlices(): Promise<unknown>;
  save(previous: unknown, painted?: Rect): unknown;
  /** What draws the state onto the surface, which has its size by then, and answers where; all of it without an answer. */
  load(saved: unknown, surface: { shown?: unknown; painted?: Rect }): Draw | Promise<Draw>;
}

interface AsyncMode {
  enabled?: boolean;
  saveImageData?: (pixels: ImageData) => unknown;
  loadImageData?: (handle: unknown) => unknown;
}

export function createPixelStore(
  context: CanvasRenderingContext2D,
  config: Record<string, unknown> = {},
): PixelStore {
  const { enabled = false, saveImageData, loadImageData } = (config.asyncMode ?? {}) as AsyncMode;
  if (!enabled) return tileStore(context);
  log.log('asyncMode', enabled);
  if (typeof saveImageData !== 'function' || typeof loadImageData !== 'function') {
    throw new TypeError('saveImageData and loadImageData must be a function');
  }
  return hostStore(context, saveImageData, loadImageData);
}

function tileStore(context: CanvasRenderingContext2D): PixelStore {
  return {
    first: () => readTiles(context),
    firstInSlices: () => readTilesInSlices(context),
    save: (previous, painted) => readTiles(context, { previous: previous as PixelTiles, painted }),
    load: (saved, { shown, painted }) => {
      return () =>
        writeTiles(context, saved as PixelTiles, { shown: shown as PixelTiles | undefined, painted });
    },
  };
}

function hostStore(
  context: CanvasRenderingContext2D,
  saveImageData: (pixels: ImageData) => unknown,
  loadImageData: (handle: unknown) => unknown,
): PixelStore {
  const read = () => context.getImageData(0, 0, context.canvas.width, context.canvas.height);
  return {
    first: read,
    firstInSlices: async () => read(),
    async save() {
      const pixels = read();
      return ask('saveImageDataFn', () => saveImageData(pixels), pixels);
    },
    async load(saved) {
      const pixels =
        saved instanceof ImageData ? saved : await ask('loadImageDataFn', () => loadImageData(saved), saved);
      if (!(pixels instanceof ImageData)) throw new TypeError('imageData not valid');
      return () => {
        context.putImageData(pixels, 0, 0);
        return undefined;
      };
    },
  };
}

/** A host that fails costs no step: what it was given stays here. */
async function ask(name: string, call: () => unknown, given: unknown): Promise<unknown> {
  try {
    const answer = await call();
    if (answer !== undefined && answer !== null) return answer;
    log.error(`${name} must return a not empty value`);
  } catch (error) {
    log.error(`${name} failed:`, error);
  }
  return given;
}
