import type { Container } from 'pixi.js';
import { createTaggedLogger } from '@/common/log';
import { createRestartableTimeout } from '@/common/timing';
import type { CanvasContext } from '../../core/canvas-context';
import type { CanvasPlugin } from '../../core/canvas-plugin';
import type { ChannelMessage } from '../../core/channels';
import type { PointerInput } from '../../core/pointer-input';
import { removeDisplays } from '../../core/remove-displays';
import type { TextDisplay } from '../../displays/text/text-display';
import type { Point } from '../../geometry/types';
import { RIGHT_BUTTON } from '../../input/press';
import { pickAt, selectUnit } from '../../selection/select';
import { TextLayout } from '../../text/text-layout';
import { SubEditMode } from '../../vocab/tools';
import { findEditedText } from './edited-text';
import { TextCaret } from './text-caret';
import {
  type InitialSelection,
  TEXT_EDIT_CONFIG,
  TextEditCommand,
  TextEditMessage,
  type TextEditOptions,
} from './text-edit-config';
import { TextEditOverlay } from './text-edit-overlay';
import { TextMetricsHandles } from './text-metrics-handles';
import { preloadSigns, TextWriter } from './text-writer';
import { TextareaInput } from './textarea-input';

const log = createTaggedLogger('[ Text Edit ]');

/** Edits a text on the canvas. Keys come from a hidden textarea. The caret and the selection are drawn by the plugin. */
export class TextEditPlugin extends TextCaret implements CanvasPlugin {
  readonly name = 'textEditPlugin';
  readonly type = 'build-in';
  mode: 'create' | 'update' = 'update';
  private globalPoint: Point | undefined;
  private wasWeldDisabled = false;
  private isInputPending = false;
  private readonly writer = new TextWriter((text, value) => this.show(text, value));
  private readonly recordLater = createRestartableTimeout(
    () => this.recordInput(),
    TEXT_EDIT_CONFIG.recordInputDelay,
  );
  /** Undefined without a page. Then the text is edited only through the mode's actions. */
  protected readonly input: TextareaInput | undefined;

  constructor(
    context: CanvasContext,
    readonly backToNormalSelect: () => void,
  ) {
    super(context);
    if (!globalThis.document) return;
    this.input = new TextareaInput({
      onInput: ({ value, start, end }) => {
        this.selectionStart = start;
        this.selectionEnd = end;
        this.write(value);
      },
      onSelect: ({ start, end, direction }) => {
        this.selectionStart = start;
        this.selectionEnd = end;
        this.selectionDirection = direction;
        // If signs are still loading, the caret moves together with the new text.
        if (!this.writer.isWaiting) this.updateRender();
      },
      onEscape: backToNormalSelect,
    });
  }

  get isComposing(): boolean {
    return !!this.input?.isComposing;
  }

  initViewportDisplay(): Container {
    this.display = new TextEditOverlay(() => this.context.services.now());
    return this.display;
  }

  onViewportDoubleClick(press: PointerInput): void {
    // Ignores the double click that has opened the edit, which arrives here, too.
    if (press.screen !== this.globalPoint && this.isOver(press)) this.setAllSelection();
  }

  onMessage({ eventName, data }: ChannelMessage): void {
    const { options } = (data ?? {}) as { options?: TextEditOptions };
    if (eventName === TextEditMessage.START_EDIT) this.startTextEditModeAction(options);
    if (eventName === TextEditMessage.END_EDIT) this.endTextEditModeAction(options);
  }

  // Start and end.

  startTextEditModeAction(options: TextEditOptions = {}): void {
    const found = this.activeTarget ? undefined : findEditedText(this.context, options);
    if (!found) return;
    log.log('start');
    const { changes, selection, surface } = this.context;
    const { text, add } = found;
    const { willRecord = true, type = 'update', globalPoint } = options;
    const record = () => ({ cmd: TextEditCommand.START, data: this.describe(text) });
    changes.run({ type: 'text_enter', displays: [text], needRecord: willRecord, record }, () => {
      add?.();
      this.text = text;
      this.mode = type;
      this.globalPoint = globalPoint;
      text.isEditing = true;
      this.wasWeldDisabled = text.weldDisabled;
      // Otherwise the signs would be merged anew after every key.
      text.weldDisabled = true;
      this.typed = this.value;
      selection.show([text], []);
      this.switchHandles(false);
      this.textMetrics = new TextMetricsHandles(text);
      this.input?.show(surface.canvas);
      this.setSelection(...this.initialSelection(options.selection));
    });
    TextLayout.checkAndHandleFontAvailable(text);
    void preloadSigns(text, text.text);
  }

  private initialSelection(wanted?: InitialSelection): [start: number, end?: number] {
    const { initialSelectionWhenCreate, initialSelectionWhenUpdate } = TEXT_EDIT_CONFIG;
    const usual = this.mode === 'create' ? initialSelectionWhenCreate : initialSelectionWhenUpdate;
    const selection = wanted ?? (usual as InitialSelection);
    const { length } = this.value;
    if (Array.isArray(selection)) return selection as [number, number?];
    if (selection === 'start') return [0];
    if (selection === 'all') return [0, length];
    const hit =
      selection === 'pointer' && this.globalPoint ? this.findCharIndexByPoint(this.globalPoint) : undefined;
    return [hit?.charIndex ?? length];
  }

  /** `press` is the press that ends the edit. The display under it gets selected. */
  endTextEditModeAction(
    { willRecord = true, isByHistory = false }: TextEditOptions = {},
    press?: PointerInput,
  ): void {
    const { text } = this;
    if (!text) return;
    log.log('end');
    if (isByHistory) this.dropInput();
    else this.settle();
    const { changes, events, scene, selection } = this.context;
    const record = { cmd: TextEditCommand.END, data: this.describe(text, true) };
    const left = () => (text.destroyed ? [] : [text]);
    changes.run({ type: 'text_exit', displays: left, needRecord: willRecord, record }, () => {
      this.close();
      text.weldDisabled = this.wasWeldDisabled;
      text.isEditing = false;
      this.switchHandles(true);
      const isValid = text.isWorthKeeping();
      if (press) this.selectUnder(press, isValid ? text : undefined);
      if (!isValid && !text.destroyed) removeDisplays(this.context, [text], {});
    });
    events.emit('THUMBNAIL_CHANGED', [text.id], 'text');
    changes.announce('text', () => selection.displays.map((display) => scene.record(display)));
  }

  /** Takes a blank text out of the design for a moment, as it would be removed at the end of the edit. */
  layDown(): () => void {
    // Includes the keys that were typed last.
    this.writer.finish();
    const { text } = this;
    const parent = text?.parent;
    if (!text || !parent) return () => {};
    text.isEditing = false;
    const isValid = text.isWorthKeeping();
    text.isEditing = true;
    if (isValid) return () => {};
    const at = parent.getChildIndex(text);
    text.removeFromParent();
    return () => void parent.addChildAt(text, at);
  }

  private selectUnder(press: PointerInput, text: TextDisplay | undefined): void {
    const isRight = press.button === RIGHT_BUTTON;
    // The mode has ended, but the next one hasn't switched this on yet.
    this.context.view.displayLayer.interactiveChildren = true;
    const hit = pickAt(this.context, press.world, isRight);
    if (hit) selectUnit(this.context, hit);
    else this.context.selection.select(text && !isRight ? [text] : [], []);
  }

  /** Switches the selection's box and the handle that bends texts. */
  private switchHandles(isVisible: boolean): void {
    const { plugins, selection } = this.context;
    selection.transformer.visible = isVisible;
    if (isVisible) selection.transformer.updateGroupBounds();
    plugins.notify({ eventName: 'TEXT_CURVE_CHANGE_VISIBLE', data: isVisible });
  }

  /** Also called if the canvas is destroyed during the edit. */
  private close(): void {
    this.dropInput();
    this.stopMoving();
    this.text = undefined;
    this.textMetrics = undefined;
    this.input?.hide();
    TextLayout.clearCurrentFont();
  }

  destroy(): void {
    if (this.text) this.close();
  }

  /**
   * The options with which undo and redo open the text again. When the edit ends, they include everything needed to restore
   * a text that was left blank.
   */
  private describe(text: TextDisplay, isLeft = false): Readonly<Record<string, unknown>> {
    const { globalPoint, mode, selectionStart, selectionEnd } = this;
    const { isFill, layerColor, layerTag, destroyed } = text;
    const place = isLeft && !destroyed ? text.getPointToRelativeElement(this.context.view) : {};
    return Object.freeze({
      willRecord: false,
      autoSelected: false,
      target: text.id,
      type: mode,
      selection: [selectionStart, selectionEnd],
      isByHistory: true,
      ...(isLeft ? { targetJSON: { isFill, layerColor, layerTag, ...place } } : { globalPoint }),
    });
  }

  // Typing.

  private write(value: string): void {
    const { activeTarget } = this;
    if (!activeTarget) return;
    this.typed = value;
    void this.writer.write(activeTarget, value);
  }

  private show(text: TextDisplay, value: string): void {
    text.parseJSON({ text: value });
    text.applyTextAnchorFixup();
    this.isInputPending = true;
    this.recordLater.start(true);
    // The plugin then hears of this as a change of the selection.
    this.context.changes.step({ text: value });
  }

  /** Records the keys since the last pause as one step of the history. */
  private recordInput(): void {
    this.recordLater.stop();
    const { activeTarget: text, isInputPending, selectionStart, selectionEnd } = this;
    this.isInputPending = false;
    if (!text || !isInputPending) return;
    const data = { selection: [selectionStart, selectionEnd], target: text.id };
    const record = { cmd: TextEditCommand.INPUT, data, subMode: SubEditMode.TEXT_EDIT };
    this.context.changes.run({ displays: [text], record }, () => {});
  }

  /** Shows and records what was typed last. */
  settle(): void {
    this.writer.finish();
    this.recordInput();
  }

  private dropInput(): void {
    this.writer.cancel();
    this.isInputPending = false;
    this.recordLater.stop();
  }

  private replaceSelection(inserted: string): void {
    this.input?.followSelection();
    const { selectionStart, selectionEnd, typed } = this;
    if (!this.activeTarget || (inserted === '' && selectionStart === selectionEnd)) return;
    const value = typed.slice(0, selectionStart) + inserted + typed.slice(selectionEnd);
    const caret = selectionStart + inserted.length;
    this.selectionStart = caret;
    this.selectionEnd = caret;
    this.selectionDirection = 'none';
    this.write(value);
    this.writeInput();
  }

  onCopy(): string {
    this.input?.followSelection();
    return this.typed.slice(this.selectionStart, this.selectionEnd);
  }

  onCut(): string | undefined {
    const cut = this.onCopy();
    if (cut === '') return undefined;
    this.replaceSelection('');
    return cut;
  }

  onPaste(text: string): void {
    if (text) this.replaceSelection(text.replace(/\r\n?/g, '\n'));
  }

  onDelete(): void {
    this.replaceSelection('');
  }

  // Changes of the text by keys, undo or a panel.

  onTransformerChange(): void {
    const { activeTarget: text, value, typed, selectionStart, selectionEnd } = this;
    if (!text) return;
    this.textMetrics = new TextMetricsHandles(text);
    const isForeign = value !== typed && !this.writer.isWaiting;
    if (isForeign) {
      const shift = value.length - typed.length;
      this.typed = value;
      this.setSelection(selectionStart + shift, selectionEnd + shift, this.selectionDirection);
    } else {
      this.updateRender();
      this.updateTextAreaElPos();
    }
  }

  /** Called after undo and redo. The caret returns to its earlier place. */
  follow(selection: unknown): void {
    if (!this.activeTarget) return;
    this.typed = this.value;
    this.textMetrics = new TextMetricsHandles(this.activeTarget);
    const [start, end] = Array.isArray(selection) ? (selection as [number, number]) : [this.selectionStart];
    this.setSelection(start, end);
  }
}
