import type { CanvasPlugin, PluginDisplayFactory } from '@/canvas/core/canvas-plugin';

/** The extension has no graphics library of its own: all that it draws comes from the canvas. */
type PluginDisplay = NonNullable<ReturnType<PluginDisplayFactory>>;

interface MarginStrip {
  width: number;
  /** From 0 to 1. */
  alpha: number;
}

/** Lengths in millimetres. */
export interface PageMargins {
  width: number;
  height: number;
  leftStrip: MarginStrip;
  rightStrip: MarginStrip;
}

const SHADE = 0x1a1a1e;

/** Shades the strips at the sides of the film that a design leaves free. */
export class PageMarginPlugin implements CanvasPlugin {
  readonly type = 'device-canvas-plugin';
  rect?: PluginDisplay;
  private createDisplay?: PluginDisplayFactory;

  constructor(readonly name: string) {}

  initViewportDisplay(createDisplay: PluginDisplayFactory): PluginDisplay | undefined {
    this.createDisplay = createDisplay;
    this.rect = createDisplay('CONTAINER');
    return this.rect;
  }

  drawPageMargin({ width, height, leftStrip, rightStrip }: PageMargins): void {
    this.clear();
    this.shade([0, 0, leftStrip.width, height], leftStrip.alpha);
    this.shade([width - rightStrip.width, 0, rightStrip.width, height], rightStrip.alpha);
  }

  protected clear(): void {
    for (const part of this.rect?.removeChildren() ?? []) part.destroy({ children: true });
  }

  protected shade([x, y, width, height]: readonly [number, number, number, number], alpha: number): void {
    if (width <= 0) return;
    this.draw('RECT', {
      ...{ x, y, width, height, viewType: 'print' },
      fill: { visible: true, color: SHADE, alpha },
      stroke: { visible: false },
    });
  }

  protected draw(...display: Parameters<PluginDisplayFactory>): PluginDisplay | undefined {
    const part = this.createDisplay?.(...display);
    return part && this.rect?.addChild(part);
  }

  destroy(): void {
    this.rect?.destroy({ children: true });
    this.rect = undefined;
  }
}
