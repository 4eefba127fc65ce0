import { type Container, Graphics } from 'pixi.js';
import { EventEmitter } from '@/common/events';
import type { CanvasPlugin, PluginDisplayFactory } from '../../core/canvas-plugin';
import type { ChannelEvents } from '../../core/channels';
import type { Point, Rect } from '../../geometry/types';
import type { DisplayPatch } from '../../vocab/display-json';
import { DisplayType } from '../../vocab/display-types';

/** The side of the example machine's bed, in millimetres. */
const BED = 220;

/** An example of a plugin that a machine's extension gives to the canvas. It draws below the design and sends requests. */
export class ExamplePlugin extends EventEmitter<ChannelEvents> implements CanvasPlugin {
  readonly name: string = 'ExamplePlugin';
  readonly type = 'DEVICE_PLUGIN';
  private content: Container | undefined;
  private create: PluginDisplayFactory | undefined;
  private shade: Graphics | undefined;
  private opening: Rect = { x: 0, y: 0, width: BED, height: BED };

  initViewportDisplay(create: PluginDisplayFactory): { display: Container; targetContainer: string } {
    this.create = create;
    this.content = create('CONTAINER')!;
    this.content.label = 'pluginContentContainer';
    return { display: this.content, targetContainer: 'bgLayer' };
  }

  /** The canvas has already answered when this returns. */
  messageToMain(): void {
    const data = { width: 100, height: 100 };
    this.emit('MESSAGE_TO_MAIN', { eventName: 'TRANSFORMER_SET_LIMTT_SIZE', data, source: this.name });
  }

  addRect(): void {
    const place = { x: 10, y: 10, width: 200, height: 200 };
    this.add(DisplayType.RECT, { name: 'limitArea', ...place, isFill: true, fillColor: 0x121212 });
  }

  createRect(): void {
    this.add(DisplayType.RECT, { width: 10, height: 10, lineColor: 0xff0000 });
  }

  /** Shades the bed, except for the part that can be used. */
  updateRect(opening: Partial<Rect>): void {
    this.opening = { ...this.opening, ...opening };
    const { x, y, width, height } = this.opening;
    this.shade ??= this.content?.addChild(new Graphics({ eventMode: 'none' }));
    this.shade?.clear().rect(0, 0, BED, BED).fill({ color: 0, alpha: 0.35 }).rect(x, y, width, height).cut();
  }

  addPath({ path, scale = { x: 1, y: 1 } }: { path: string; scale?: Point }): void {
    this.add(DisplayType.PATH, { dPath: path, scale, isFill: false, lineColor: 0xe1341d });
  }

  private add(type: DisplayType, record: DisplayPatch): void {
    const display = this.create?.(type, record);
    if (display) this.content?.addChild(display);
  }

  /** Only clears the references, as the canvas itself destroys the plugin's displays. */
  destroy(): void {
    this.content = undefined;
    this.shade = undefined;
  }
}
