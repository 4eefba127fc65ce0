import type { CanvasContext } from '../../core/canvas-context';
import type { Display } from '../../displays/display';
import { StageLight } from '../stage-light';

export const VECTOR_EDIT_TRANSLUCENCY = { opacity: 0.3 } as const;

/** Dims the design around the editor. The edited display stays in the design, but isn't drawn. */
export class EditorStage {
  private readonly light: StageLight;

  constructor(
    private readonly context: CanvasContext,
    readonly display: Display | undefined,
  ) {
    this.light = new StageLight(context);
  }

  open(): void {
    this.light.dim(VECTOR_EDIT_TRANSLUCENCY.opacity);
    this.show(false, VECTOR_EDIT_TRANSLUCENCY);
  }

  close(): void {
    this.light.restore();
    this.show(true, { opacity: 1 });
    this.context.surface.setCursor('default');
  }

  /** Also tells the plugins, which have to dim their own drawings. */
  private show(isShown: boolean, data: { opacity: number }): void {
    const { display, context } = this;
    context.selection.transformer.visible = isShown;
    if (display && !display.destroyed) Object.assign(display, { renderable: isShown, snapAble: isShown });
    context.plugins.notify({ eventName: 'DISPLAY_TRANSLUCENT', data });
  }
}
