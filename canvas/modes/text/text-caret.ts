/*
 * Keeps the selection of the text being edited as character indices and carries it to two places,
 * the input element and the overlay that draws caret and highlight. setSelection is the way in: it
 * orders and clamps the indices, writes them to the input, schedules the input's move and redraws
 * the overlay. Points from the pointer go the other way, from the screen through the world into
 * the text's own coordinates, where the metrics find the sign. Subclasses supply the input, which
 * may be undefined.
 */
import type { CanvasContext } from '../../core/canvas-context';
import type { PointerInput } from '../../core/pointer-input';
import type { TextDisplay } from '../../displays/text/text-display';
import { matrixIn } from '../../displays/transforms';
import { applyMatrix, invertMatrix } from '../../geometry/matrix';
import { pointInBounds, pointsBounds } from '../../geometry/rects';
import type { Bounds, Matrix, Point } from '../../geometry/types';
import { SelectionDirection, TEXT_EDIT_CONFIG } from './text-edit-config';
import { type TextEditOverlay, textBox } from './text-edit-overlay';
import type { GlyphHit, TextMetricsHandles } from './text-metrics-handles';
import type { TextareaInput } from './textarea-input';

/** In pixels. A press this near to the text's box still belongs to the text. */
const REACH = { mouse: 2, pen: 6, touch: 12 } as const;

/** The caret and the selection of the edited text, and where they are shown. */
export abstract class TextCaret {
  selectionStart = 0;
  selectionEnd = 0;
  selectionDirection: SelectionDirection = 'none';
  textMetrics: TextMetricsHandles | undefined;
  display: TextEditOverlay | undefined;
  protected text: TextDisplay | undefined;
  /** The text that the user has typed, even if it isn't shown yet. */
  protected typed = '';
  private cancelMove: (() => void) | undefined;
  protected abstract readonly input: TextareaInput | undefined;

  constructor(protected readonly context: CanvasContext) {}

  get activeTarget(): TextDisplay | undefined {
    return this.text?.destroyed ? undefined : this.text;
  }

  /** The text with line breaks as in a textarea. */
  get value(): string {
    // A CR LF pair becomes one character, so indices into this string can differ from those into
    // the display's own text.
    return this.activeTarget?.text.replace(/\r\n?/g, '\n') ?? '';
  }

  get directionMode(): string {
    return TEXT_EDIT_CONFIG.selectionDirectionMode;
  }

  protected writeInput(): void {
    const { activeTarget, input, typed: value } = this;
    const { selectionStart: start, selectionEnd: end, selectionDirection: direction } = this;
    if (activeTarget) input?.write({ value, start, end, direction }, activeTarget.style.align);
  }

  setSelection(start: number, end = start, direction: SelectionDirection = 'none'): void {
    this.selectionDirection = SelectionDirection[direction] ?? 'none';
    // The ends may come in either order: 5 and 2 give a selection from 2 to 5.
    this.selectionStart = this.clampCharIndex(Math.min(start, end), 'start');
    this.selectionEnd = this.clampCharIndex(Math.max(start, end), 'end');
    this.writeInput();
    this.updateTextAreaElPos();
    this.updateRender();
  }

  setAllSelection(): void {
    this.focus();
    this.setSelection(0, this.typed.length, 'forward');
  }

  focus(): void {
    if (this.activeTarget) this.input?.focus();
  }

  /**
   * An index outside the text goes to the end named by side, not to the nearer one. With 4
   * characters typed, 9 becomes 0 as a start and 4 as an end.
   */
  clampCharIndex(index: number, side: 'start' | 'end' = 'end'): number {
    const { length } = this.typed;
    if (index >= 0 && index <= length) return index;
    return side === 'start' ? 0 : length;
  }

  private get matrix(): Matrix {
    return matrixIn(this.activeTarget!, this.context.view);
  }

  private toLocal(screen: Point): Point {
    return applyMatrix(invertMatrix(this.matrix), this.context.view.toWorld(screen));
  }

  findCharIndexByPoint(globalPoint: Point, nearest = true): GlyphHit | undefined {
    const { activeTarget, textMetrics } = this;
    if (!activeTarget || !textMetrics) return undefined;
    const point = this.toLocal(globalPoint);
    return nearest ? textMetrics.findNearestGlyph(point) : textMetrics.findExactGlyph(point);
  }

  /** Whether the press is on the text. */
  isOver({ screen, pointerType }: Pick<PointerInput, 'screen' | 'pointerType'>): boolean {
    const { activeTarget, textMetrics } = this;
    const metrics = textMetrics?.metrics;
    if (!activeTarget || !metrics) return false;
    const { a, b } = this.matrix;
    // The reach is given in screen pixels but compared in the text's units. A touch reach of 12
    // with a text scale of 2 and a zoom of 3 gives 12 / 6 = 2.
    const reach = REACH[pointerType] / (Math.hypot(a, b) * this.context.view.zoom);
    const point = this.toLocal(screen);
    const box = textBox(metrics, this.value.startsWith(' '));
    // A sign may take more room than its visible shape.
    return pointInBounds(box, point, reach) || !!textMetrics.findExactGlyph(point);
  }

  /** The corners of a sign in the world, beginning at the top left. */
  getCharPoly(index: number): Point[] | undefined {
    const char = this.textMetrics?.getChar(this.clampCharIndex(index));
    return char?.emBox.toPoints().map((corner) => applyMatrix(this.matrix, corner));
  }

  /**
   * The caret stands on the left edge of the sign, which joins the first and the last of its four
   * corners.
   */
  getCursorCharPoly(index: number): Point[] | undefined {
    const [topLeft, , , bottomLeft] = this.getCharPoly(index) ?? [];
    return topLeft && bottomLeft && [topLeft, bottomLeft];
  }

  getSelectionCharPolys(start: number, end: number): Point[][] {
    const polygons: Point[][] = [];
    for (let index = start; index < end; index++) {
      const polygon = this.getCharPoly(index);
      if (polygon) polygons.push(polygon);
    }
    return polygons;
  }

  updateRender(): void {
    const { activeTarget, display, textMetrics, selectionStart: start, selectionEnd: end } = this;
    if (!activeTarget || !display || display.destroyed) return;
    // The caret is at the end that moves: for a selection from 4 to 10 made backward, that is 4.
    const caretAt = this.selectionDirection === 'backward' ? start : end;
    display.update({
      cursor: { visible: start === end, shape: this.getCursorCharPoly(caretAt) },
      selection: { visible: start !== end, shapes: this.getSelectionCharPolys(start, end) },
      metrics: textMetrics?.metrics,
      matrix: this.matrix,
      startsWithSpace: this.value.startsWith(' '),
    });
  }

  getCursorBounds(): Bounds | undefined {
    const { selectionEnd } = this;
    const polygon = this.getCharPoly(selectionEnd) ?? this.getCharPoly(selectionEnd - 1);
    return polygon && pointsBounds(polygon.map((corner) => this.context.view.toScreen(corner)));
  }

  /** Delayed to the next frame, as it needs the page's layout, which takes long right after a key. */
  updateTextAreaElPos(): void {
    if (!this.input) return;
    // A move that is already waiting is kept. It reads the selection only when it runs, so several
    // changes within a frame lead to one move to the latest place.
    this.cancelMove ??= this.context.services.nextFrame(() => {
      // Cleared first, as a leftover value would make ??= ignore all later requests.
      this.cancelMove = undefined;
      const bounds = this.getCursorBounds();
      if (bounds) this.input!.moveTo({ x: bounds.minX, y: bounds.maxY });
    });
  }

  /**
   * Has to run before the input is given up, as a waiting move asserts that it exists. Clearing
   * the field lets a new move be scheduled.
   */
  protected stopMoving(): void {
    this.cancelMove?.();
    this.cancelMove = undefined;
  }
}
