import { createTaggedLogger } from '@/common/log';
import type { Rect } from '../../geometry/types';
import { type PixelTiles, readTiles, readTilesInSlices, writeTiles } from './pixel-tiles';

const log = createTaggedLogger('[ ImageProcess ]');

type Draw = () => Rect | undefined;

/** Stores the pixels of the steps, either here or by the host, which is asynchronous. */
export interface PixelStore {
  /** The initial state. It is never given to the host. */
  first(): unknown;
  /** The initial state of a photo, read with pauses so that taps aren't blocked. */
  firstInSlices(): Promise<unknown>;
  save(previous: unknown, painted?: Rect): unknown;
  /**
   * Returns a function that paints the state onto the surface, which already has the right size. That function returns the
   * painted area, or nothing if it was the whole surface.
   */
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

/** If the host fails, the state stays here, so that no step is lost. */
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
