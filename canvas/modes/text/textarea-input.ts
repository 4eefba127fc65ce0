import { createTaggedLogger } from '@/common/log';
import type { Point } from '../../geometry/types';
import { SelectionDirection, TEXT_EDIT_CONFIG } from './text-edit-config';

const log = createTaggedLogger('[ TextEdit ]');

/** Input types whose default action is prevented, as it would bypass the canvas's history and clipboard. */
const OWN_ACTIONS = ['historyUndo', 'historyRedo', 'deleteByCut', 'insertFromPaste'];

/** Prevents the mouse events that browsers send after a tap, as they would take the focus away again. */
const keepFocus = (event: Event) => event.preventDefault();

export interface TextRange {
  start: number;
  end: number;
  direction: SelectionDirection;
}

export interface TypedText extends TextRange {
  value: string;
}

export interface TextareaListeners {
  onInput(typed: TypedText): void;
  onSelect(range: TextRange): void;
  onEscape(): void;
}

/** Takes text from keyboards and input methods in an invisible field. */
export class TextareaInput {
  readonly element = document.createElement('textarea');
  /** True while an input method is composing a word. */
  isComposing = false;
  private isEscaping = false;
  private surface: HTMLElement | undefined;

  constructor(private readonly listeners: TextareaListeners) {
    const { element } = this;
    element.className = `${TEXT_EDIT_CONFIG.textAreaClassName} enableHotKey`;
    element.style.cssText = TEXT_EDIT_CONFIG.textAreaStyleCssText;
    element.tabIndex = -1;
    for (const name of ['autocapitalize', 'autocomplete', 'autocorrect']) element.setAttribute(name, 'off');
    element.spellcheck = false;
    element.setAttribute('aria-label', 'Text');
    element.addEventListener('compositionstart', () => {
      this.isComposing = true;
    });
    element.addEventListener('compositionend', () => {
      this.isComposing = false;
    });
    element.addEventListener('keydown', (event) => {
      if (event.code === 'Escape' && !event.isComposing && !this.isComposing) this.isEscaping = true;
    });
    element.addEventListener('keyup', (event) => {
      if (event.code !== 'Escape' || !this.isEscaping) return;
      this.isEscaping = false;
      listeners.onEscape();
    });
    element.addEventListener('beforeinput', (event) => {
      if (OWN_ACTIONS.includes(event.inputType)) event.preventDefault();
    });
    element.addEventListener('input', () => listeners.onInput({ ...this.range, value: element.value }));
  }

  private get range(): TextRange {
    const { selectionStart: start, selectionEnd: end, selectionDirection } = this.element;
    const direction = SelectionDirection[selectionDirection as SelectionDirection] ?? 'none';
    return { start, end, direction };
  }

  /** Reads the selection at once, as the browser's event for it comes late. */
  readonly followSelection = () => {
    if (document.activeElement === this.element) this.listeners.onSelect(this.range);
  };

  /** While the field is shown, presses on the surface don't change the focus. */
  show(surface: HTMLElement | undefined): void {
    this.surface = surface;
    this.parent.append(this.element);
    this.element.style.display = 'block';
    document.addEventListener('selectionchange', this.followSelection);
    surface?.addEventListener('mousedown', keepFocus);
    this.focus();
  }

  private get parent(): Element {
    const selector = TEXT_EDIT_CONFIG.textAreaContainer;
    const parent = selector ? document.querySelector(selector) : document.body;
    if (!parent) log.warn('mount parent of textarea not found, fallback to use <body>');
    return parent ?? document.body;
  }

  focus(): void {
    if (document.activeElement !== this.element) this.element.focus({ preventScroll: true });
  }

  /** Writes only what has changed, as each write would end a composition. */
  write({ value, start, end, direction }: TypedText, align: string): void {
    const { element } = this;
    if (element.value !== value) element.value = value;
    element.style.textAlign = align;
    this.select({ start, end, direction });
  }

  select({ start, end, direction }: TextRange): void {
    const { range } = this;
    if (range.start === start && range.end === end && range.direction === direction) return;
    this.element.setSelectionRange(start, end, direction);
  }

  /** Moves the field to a point of the surface, as input methods open their windows there. */
  moveTo({ x, y }: Point): void {
    const { surface } = this;
    const frame = surface?.closest(TEXT_EDIT_CONFIG.textAreaRelativeParent) ?? surface;
    const { x: left, y: top } = frame?.getBoundingClientRect() ?? { x: 0, y: 0 };
    this.element.style.transform = `translate(${left + x}px, ${top + y}px)`;
  }

  hide(): void {
    document.removeEventListener('selectionchange', this.followSelection);
    this.surface?.removeEventListener('mousedown', keepFocus);
    this.surface = undefined;
    this.isEscaping = false;
    this.isComposing = false;
    this.element.blur();
    this.element.value = '';
    this.element.remove();
  }
}
