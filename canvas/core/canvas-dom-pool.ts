import { createTaggedLogger } from '@/common/log';

const log = createTaggedLogger('[canvas]');

type ContextType = 'webgl' | 'webgl2';

/** Canvas elements for work off screen. All canvases of the page share them to save memory. */
export class CanvasDomPool {
  private static pool: CanvasDomPool | undefined;
  private readonly free: HTMLCanvasElement[];

  private constructor(size: number) {
    this.free = Array.from({ length: size }, createElement);
  }

  static getInstance(size = 5): CanvasDomPool {
    CanvasDomPool.pool ??= new CanvasDomPool(size);
    return CanvasDomPool.pool;
  }

  getCanvas(width: number, height: number, contextType?: ContextType): HTMLCanvasElement {
    let canvas = this.free.pop();
    if (!canvas) log.warn('CanvasDomPool: 对象池为空');
    if (canvas && contextType && isLost(canvas, contextType)) {
      log.warn('CanvasDomPool: canvas的gl上下文丢失,重新创建canvas');
      canvas = undefined;
    }
    // Setting the size also empties it.
    return Object.assign(canvas ?? createElement(), { width, height });
  }

  releaseCanvas(canvas: HTMLCanvasElement): void {
    if (!this.free.includes(canvas)) this.free.push(canvas);
  }

  getPoolSize(): number {
    return this.free.length;
  }

  clearPool(): void {
    this.free.length = 0;
  }
}

const createElement = () => document.createElement('canvas');

/** A canvas with another kind of context returns none here, and counts as lost, too. */
function isLost(canvas: HTMLCanvasElement, contextType: ContextType): boolean {
  const context = canvas.getContext(contextType) as WebGLRenderingContext | null;
  return !context || context.isContextLost();
}
