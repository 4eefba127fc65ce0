/*
 * Draws the frame, the selected range and the caret of a text being edited as three Pixi graphics.
 * Each update clears and redraws them from one state object. Between updates, a callback on each
 * render does nothing but switch the caret's visibility, using the time stored by the last update
 * or switch. The functions for the box and the frame keep no state and can be used without the
 * overlay.
 */
import { Container, Graphics } from 'pixi.js';
import { boundsCorners } from '../../geometry/rects';
import type { Bounds, Matrix, Point } from '../../geometry/types';
import type { TextMetrics } from '../../text/metrics';
import { TEXT_EDIT_CONFIG } from './text-edit-config';

/**
 * The shapes of the caret and the selection are drawn as they come, so they must already be in the
 * overlay's coordinates. The matrix is applied to the metrics alone.
 */
export interface TextEditRenderState {
  cursor: { visible: boolean; shape?: Point[] };
  selection: { visible: boolean; shapes: Point[][] };
  metrics?: TextMetrics;
  /** Leads from the text's coordinates to the overlay's. */
  matrix: Matrix;
  startsWithSpace: boolean;
}

interface BoundsOptions {
  drawLine?: boolean;
  drawChar?: boolean;
  /** A leading space isn't part of the box, as it is invisible. */
  startsWithSpace?: boolean;
}

const LINE = { width: 1, alpha: 0.8, pixelLine: true } as const;

/** The box of the text. For an empty text, this is the room for one sign. */
export function textBox({ bbox, emBox }: TextMetrics, startsWithSpace = false): Bounds {
  const box = Number.isFinite(bbox.minX) ? bbox.getBounds() : emBox.getBounds();
  // The left edge moves out to 0 at least, which takes in the leading space: a minX of 12 becomes
  // 0, while -3 stays.
  return startsWithSpace ? { ...box, minX: Math.min(0, box.minX) } : box;
}

/** Developers can set these options on the global object to see how a text is measured. */
const debugOptions = () =>
  (globalThis as { TEXT_EDIT_DRAW_TEXT_METRICS_OPTIONS?: BoundsOptions }).TEXT_EDIT_DRAW_TEXT_METRICS_OPTIONS;

export function drawTextBounds(
  metrics: TextMetrics,
  graphics: Graphics,
  matrix: Matrix,
  { drawLine, drawChar, startsWithSpace }: BoundsOptions,
): void {
  const outer = boundsCorners(textBox(metrics, startsWithSpace), matrix);
  graphics.poly(outer).stroke(TEXT_EDIT_CONFIG.textBoundsLineStyle);
  for (const line of metrics.lineMetrics) {
    if (drawLine) {
      const { emBox, straightEmBox } = line;
      graphics.poly(boundsCorners(emBox.getMatrixBounds(), matrix)).stroke({ ...LINE, color: 0x800000 });
      graphics
        .poly(boundsCorners(straightEmBox.getMatrixBounds(), matrix))
        .stroke({ ...LINE, color: 0x808000 });
    }
    if (!drawChar) continue;
    for (const { bbox, emBox } of line.charMetrics.values()) {
      graphics
        .poly(boundsCorners(bbox.getMatrixBounds(), matrix))
        .stroke({ ...LINE, color: 0x008880, alpha: 0.4 });
      graphics.poly(boundsCorners(emBox.getMatrixBounds(), matrix)).stroke({ ...LINE, color: 0x008880 });
    }
  }
}

/** Draws the caret, the selection and the frame of the edited text. */
export class TextEditOverlay extends Container {
  private readonly boxes = new Graphics({ label: 'GlyphBoxes' });
  private readonly selection = new Graphics({ label: 'TextEditSelection' });
  private readonly caret = new Graphics({ label: 'TextEditCursor' });
  /**
   * Tells whether there is a caret to blink, not whether it is visible at this moment.
   */
  private isCaretShown = false;
  private toggledAt = 0;

  constructor(private readonly now: () => number) {
    super({ label: 'TextEdit', eventMode: 'none', zIndex: 1 });
    // Later children are drawn on top, so the caret stays visible above the selection.
    this.addChild(this.boxes, this.selection, this.caret);
    // Pixi calls this on each render, so blinking needs no timer that would have to be stopped.
    this.onRender = () => this.blink();
  }

  update({ cursor, selection, metrics, matrix, startsWithSpace }: TextEditRenderState): void {
    this.boxes.clear();
    // The debug options are spread last and so win over the state's own value.
    if (metrics) drawTextBounds(metrics, this.boxes, matrix, { startsWithSpace, ...debugOptions() });

    this.selection.clear();
    const shapes = selection.visible ? selection.shapes : [];
    for (const shape of shapes) this.selection.poly(shape);
    if (shapes.length > 0) this.selection.fill(TEXT_EDIT_CONFIG.selectionFillStyle);

    this.caret.clear();
    this.isCaretShown = cursor.visible && !!cursor.shape;
    this.caret.visible = this.isCaretShown;
    // Restarts the interval, so the caret stays solid while someone types: after an update at 1000
    // it is hidden at 1500 at the earliest.
    this.toggledAt = this.now();
    if (this.isCaretShown) this.caret.poly(cursor.shape!).stroke(TEXT_EDIT_CONFIG.textCursorLineStyle);
  }

  private blink(): void {
    if (!this.isCaretShown || this.now() - this.toggledAt < TEXT_EDIT_CONFIG.textCursorAnimationInterval)
      return;
    this.caret.visible = !this.caret.visible;
    // Counts from the present time, so a long gap between two renders causes one switch and not
    // several to catch up.
    this.toggledAt = this.now();
  }
}
