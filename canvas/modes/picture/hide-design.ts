import type { CanvasContext } from '../../core/canvas-context';
import { StageLight } from '../stage-light';

/**
 * Hides the design while a single picture is shown. Its displays stay in their layer, where other code can find them.
 * Returns a function that shows the design again.
 */
export function hideDesign(context: CanvasContext): () => void {
  const { selection, view } = context;
  const { area } = selection;
  const before = { isActive: area.isActive, renderable: view.displayLayer.renderable };
  const light = new StageLight(context).switchTransformer({
    rotateEnabled: false,
    enableClearSelected: false,
    enableDBClick: false,
  });
  area.isActive = false;
  view.displayLayer.renderable = false;
  return () => {
    area.isActive = before.isActive;
    view.displayLayer.renderable = before.renderable;
    light.restore();
  };
}
