import type { CanvasContext } from '../../core/canvas-context';
import { StageLight } from '../stage-light';

/** The design makes room for one picture. It stays in its layer, where all can find it. */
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
