import { shallowReactive } from 'vue';
import { ExamplePlugin, PluginMessenger } from '@/canvas';
import type { CanvasOptions } from '@/canvas/core/canvas-options';
import type { ChannelMessage } from '@/canvas/core/channels';
import type { Display } from '@/canvas/displays/display';
import { parsePathString } from '@/canvas/geometry/path-data';
import type { Rect } from '@/canvas/geometry/types';

/** After these events, displays may lie elsewhere. */
const CHANGES = ['NEW_DISPLAYS_ADDED', 'DISPLAYS_REMOVED', 'RECORD_ADD', 'UNDO', 'REDO'];

/** A machine with a smaller bed than the canvas: shows what can be worked on, and counts what lies outside. */
export class BedPlugin extends ExamplePlugin {
  override readonly name = 'BedPlugin';
  readonly state = shallowReactive({ outside: 0, answered: 0 });
  private readonly messenger = new PluginMessenger(this);
  private readonly bed: Rect = { x: 20, y: 20, width: 180, height: 180 };

  init(): void {
    // The overlay is only created after this call.
    queueMicrotask(() => {
      this.updateRect(this.bed);
      this.count();
    });
  }

  private ask<T>(eventName: string, data: object): T {
    return this.messenger.post({ eventName, data, source: this.name }, { needReply: true }) as T;
  }

  onMessage({ eventName, data }: ChannelMessage): void {
    if (CHANGES.includes(eventName)) this.count();
    // When the canvas asks how large the selection may be, the plugin answers with the machine's bed.
    if (eventName !== 'TRANSFORMER_CHANGE_SIZE') return;
    this.state.answered++;
    this.emit('MESSAGE_TO_MAIN', {
      eventName: 'TRANSFORMER_SIZE_CHANGED',
      data: { ...this.bed, asked: data },
    });
  }

  private count(): void {
    const displays = this.ask<Display[]>('GET_INTERACT_ELEMENT', {});
    const paths = this.ask<string[]>('GET_DISPLAY_DPATH', { displays, options: { keepCurve: true } });
    const { x, y, width, height } = this.bed;
    this.state.outside = paths.filter((path) => {
      const box = parsePathString(path).getCurveBounds();
      return box.x < x || box.y < y || box.x + box.width > x + width || box.y + box.height > y + height;
    }).length;
  }

  /** The canvas's settings, handed over while the request is answered. */
  canvasOptions(): CanvasOptions | undefined {
    let options: CanvasOptions | undefined;
    const cb = (answer: CanvasOptions) => {
      options = answer;
    };
    this.emit('MESSAGE_TO_MAIN', { eventName: 'CANVAS_CONFIG', data: { cb } });
    return options;
  }
}
