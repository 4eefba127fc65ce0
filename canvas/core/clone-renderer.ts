import { autoDetectRenderer, type Renderer, RendererType } from 'pixi.js';

/** Makes a new renderer with the same settings. It draws on the given element, or on a new one of the same size. */
export function cloneRenderer(renderer: Renderer, view?: HTMLCanvasElement): Promise<Renderer> {
  const { background, canvas, resolution, screen, type } = renderer;
  return autoDetectRenderer({
    canvas: view ?? ((canvas as HTMLCanvasElement).cloneNode() as HTMLCanvasElement),
    width: screen.width,
    height: screen.height,
    resolution,
    autoDensity: renderer.view.autoDensity,
    backgroundColor: background.color,
    backgroundAlpha: background.alpha,
    clearBeforeRender: background.clearBeforeRender,
    antialias: renderer.view.antialias,
    preference: type === RendererType.WEBGPU ? 'webgpu' : 'webgl',
  });
}
