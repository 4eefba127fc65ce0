/*
 * Puts a background at the bottom of the stage and resizes it with the surface until the returned
 * function is called.
 */
import type { CanvasContext } from '../../core/canvas-context';
import { StageBackground } from '../../view/stage-background';

/** Shows the host's pattern behind transparent areas. Returns a function that removes it. */
export function showBackdrop({ config, surface }: CanvasContext): () => void {
  const address = config.imageProcessConfig?.backdrop;
  if (typeof address !== 'string') return () => {};
  const backdrop = new StageBackground(() => surface);
  const resize = (size: { width: number; height: number }) => backdrop.resize(size);
  surface.stage.addChildAt(backdrop, 0);
  surface.on('resize', resize);
  void backdrop.updateBg(address);
  return () => {
    // Goes first, so that no later resize reaches a destroyed backdrop.
    surface.off('resize', resize);
    backdrop.destroy();
  };
}
