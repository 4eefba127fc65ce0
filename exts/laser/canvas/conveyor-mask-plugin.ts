/*
 * Fills a container of its own on the background layer with one plain rectangle that begins at x
 * 0. The canvas has to ask for the display first; an update before that draws nothing and is not
 * made up for later.
 */
import type { CanvasPlugin, PluginDisplayFactory } from '@/canvas/core/canvas-plugin';

type PluginDisplay = NonNullable<ReturnType<PluginDisplayFactory>>;

interface ConveyorMask {
  fillColor: number;
  fillAlpha: number;
  /** In mm. */
  width: number;
  height: number;
}

/** Shades the strip of the conveyor in front of the laser, where nothing can be processed. */
export class ConveyorMaskPlugin implements CanvasPlugin {
  readonly type = 'device-canvas-plugin';
  container?: PluginDisplay;
  private createDisplay?: PluginDisplayFactory;

  constructor(readonly name: string) {}

  initViewportDisplay(create: PluginDisplayFactory): { display: PluginDisplay; targetContainer: string } {
    this.createDisplay = create;
    this.container = create('CONTAINER')!;
    return { display: this.container, targetContainer: 'bgLayer' };
  }

  updateMask({ fillColor, fillAlpha, width, height }: ConveyorMask): void {
    // The old strip goes first, as shades add up: two at 0.5 would cover 0.75 of what lies below.
    for (const strip of this.container?.removeChildren() ?? []) strip.destroy({ children: true });
    const strip = this.createDisplay?.('RECT', {
      ...{ x: 0, y: 0, width, height, viewType: 'print' },
      fill: { visible: true, color: fillColor, alpha: fillAlpha },
      stroke: { visible: false },
    });
    if (strip) this.container?.addChild(strip);
  }

  destroy(): void {
    this.container?.destroy({ children: true });
    this.container = undefined;
  }
}
