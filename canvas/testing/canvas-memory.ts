import { onTestFinished, vi } from 'vitest';

/** Pixels of all canvases that are painted on from now on. Phones allow them together only so much memory. */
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
  return { held, most: () => most };
}
