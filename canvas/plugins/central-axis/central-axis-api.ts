/*
 * Manages at most one central axis for a canvas, held in a variable that the returned functions
 * share. Creating it puts the line on the stage and the mask in the view, then subscribes to view
 * and size events. Destroying it removes those subscriptions and clears the axis.
 */
import type { CanvasContext } from '../../core/canvas-context';
import { type AxisIcon, CentralAxis } from './central-axis';

const VIEW_STEPS = ['moved', 'zoomed'] as const;

export function centralAxisApi({ events, surface, view }: CanvasContext) {
  let axis: CentralAxis | undefined;
  const follow = () => axis?.follow();
  const resize = () => axis?.resize({ stageHeight: surface.height });

  const destroyCentralAxis = () => {
    for (const step of VIEW_STEPS) view.off(step, follow);
    surface.off('resize', resize);
    events.off('VIEWPORT_RESIZE', resize);
    axis?.clear();
    axis = undefined;
  };

  return {
    get centralAxis(): CentralAxis | undefined {
      return axis;
    },
    /** In world coordinates. 0 without an axis. */
    get centralAxisPosition(): number {
      return axis?.x ?? 0;
    },
    createCentralAxis(viewportX: number, iconOption?: AxisIcon): void {
      // Without this, a second call would leave the earlier axis on the canvas with nothing
      // referring to it.
      destroyCentralAxis();
      const created = new CentralAxis(view, {
        viewportX,
        iconOption,
        stageHeight: surface.height,
        onUpdate: () => events.emit('UPDATE_CENTRAL_AXIS', created.x),
      });
      axis = created;
      surface.stage.addChild(created.axis);
      view.addChild(created.mask);
      for (const step of VIEW_STEPS) view.on(step, follow);
      surface.on('resize', resize);
      events.on('VIEWPORT_RESIZE', resize);
    },
    destroyCentralAxis,
  };
}
