/*
 * Connects the container of the bending handle to the canvas. Selection and transformer changes
 * flow into the container, while its update and end events flow out as notices of a `text_curve`
 * operation. Visibility comes by message and the enabled state by config, so the two are switched
 * separately.
 */
import type { Container } from 'pixi.js';
import type { CanvasContext } from '../../core/canvas-context';
import type { CanvasPlugin } from '../../core/canvas-plugin';
import type { ChannelMessage } from '../../core/channels';
import { notifyOperation } from '../../core/operation-notice';
import { TextCurveEvent, type TextCurveOptions } from './text-curve-config';
import { TextCurveHandleContainer } from './text-curve-handle-container';

/** The canvas's own handle for bending texts. Only for hosts that ask for it. */
export class TextCurvePlugin implements CanvasPlugin {
  readonly name = 'textCurve';
  readonly type = 'build-in';
  readonly container: TextCurveHandleContainer;

  constructor(
    private readonly context: CanvasContext,
    options: Partial<TextCurveOptions>,
  ) {
    this.container = new TextCurveHandleContainer(context, options);
    this.container.on(TextCurveEvent.UPDATE as never, () => this.notify('before'));
    this.container.on(TextCurveEvent.END as never, () => this.notify('after'));
  }

  /**
   * Adds and removes the same ids, as bending changes texts in place. Updates are told as `before`
   * and the end of the drag as `after`.
   */
  private notify(phase: 'before' | 'after'): void {
    const { plugins, selection } = this.context;
    const { ids } = selection;
    notifyOperation(plugins, 'text_curve', { addIDs: ids, removeIDs: ids }, { phase });
  }

  /**
   * Returns the container only if the stage is to hold it. Otherwise it is mounted in the
   * transformer here, and undefined leaves nothing to add.
   */
  initStageDisplay(): Container | undefined {
    const { container, context } = this;
    const { mountParent, zIndex } = container.options;
    if (mountParent === 'stage') return container;
    const { transformer } = context.selection;
    transformer.eventMode = 'passive';
    transformer.addChildAt(
      container,
      Math.min(zIndex ?? transformer.children.length, transformer.children.length),
    );
    return undefined;
  }

  onTransformerSelect(): void {
    this.container.onSelectedGroupChange();
  }

  onTransformerChange(): void {
    this.container.follow();
  }

  onMessage({ eventName, data }: ChannelMessage): void {
    if (eventName === 'TEXT_CURVE_CHANGE_VISIBLE') this.container.visible = data === true;
  }

  updateConfig({ handleEnabled }: { handleEnabled?: boolean }): void {
    if (handleEnabled === undefined) return;
    this.container.options.handleEnabled = handleEnabled;
    this.container.draw();
  }

  destroy(): void {
    // Mounted in the transformer, the container may already have been destroyed along with it.
    if (!this.container.destroyed) this.container.destroy({ children: true });
  }
}
