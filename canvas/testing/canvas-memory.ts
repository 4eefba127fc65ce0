import { onTestFinished, vi } from 'vitest';

/** Counts the pixels of all canvases that are painted on from now on. Phones limit their total memory. */
export function watchCanvases() {
  const canvases = new Set<HTMLCanvasElement>();
  const held = () => [...canvases].reduce((pixels, { width, height }) => pixels + width * height, 0);
  let most = 0;
  const { getContext } = HTMLCanvasElement.prototype;
  const watch = vi.spyOn(HTMLCanvasElement.prototype, 'getContext');
  watch.mockImplementation(function (this: HTMLCanvasElement, ...request: unknown[]) {
    if (request[0] === '2d') canvases.add(this);
    most = Math.max(most, held());
    return getContext.apply(this, request as never);
  } as never);
  onTestFinished(() => watch.mockRestore());
  /** As when a phone ends the process that holds them. */
  const empty = () => {
    for (const canvas of canvases) {
      const context = canvas.getContext('2d')!;
      context.resetTransform();
      context.clearRect(0, 0, canvas.width, canvas.height);
    }
  };
  return { held, most: () => most, empty };
}

/** From now on, canvases stay blank if all of them together would have more pixels than this, as on phones. */
export function limitCanvases(most: number): void {
  const painted = new Set<HTMLCanvasElement>();
  const painter = CanvasRenderingContext2D.prototype;
  for (const name of ['drawImage', 'fillRect', 'putImageData'] as const) {
    const paint = painter[name] as (...given: unknown[]) => void;
    const watch = vi.spyOn(painter, name);
    watch.mockImplementation(function (this: CanvasRenderingContext2D, ...given: unknown[]) {
      const pixels = [...painted.add(this.canvas)].reduce(
        (sum, { width, height }) => sum + width * height,
        0,
      );
      if (pixels <= most) paint.apply(this, given);
      else painted.delete(this.canvas);
    } as never);
    onTestFinished(() => watch.mockRestore());
  }
}
