/*
 * Shows a handle for a single selected text and turns its drags into the style values curveX and
 * curveY. A press stores the old curve, each move changes the text at once, and the release either
 * restores the old curve or records the new one as one change. The handle is placed in screen
 * coordinates, while the curve is kept in the text's own units relative to its anchor, so points
 * are converted both ways. If the handle would be out of reach, another point on the same arc
 * stands in for it.
 */
import { Container, Graphics, Matrix } from 'pixi.js';
import type { CanvasContext } from '../../core/canvas-context';
import { settled } from '../../displays/display';
import { TextDisplay } from '../../displays/text/text-display';
import { applyMatrix, invertMatrix } from '../../geometry/matrix';
import type { Point } from '../../geometry/types';
import { defaultHandleStyle } from '../../selection/transformer/handles';
import { screenMatrix } from '../../view/screen-matrix';
import { offsetOnArc } from './curve-offset';
import {
  DEFAULT_CURVE_X,
  TEXT_CURVE_DEFAULTS,
  TextCurveEvent,
  type TextCurveOptions,
} from './text-curve-config';
import { TextCurveHandle, type TextCurveHandleStyle } from './text-curve-handle';

const isSamePoint = (one: Point, other: Point) => one.x === other.x && one.y === other.y;

/** Bends the selected text along an arc, which goes through its anchor and a handle. */
export class TextCurveHandleContainer extends Container {
  readonly options: TextCurveOptions;
  readonly handle: TextCurveHandle;
  readonly handlePathGraphics = new Graphics({ label: 'textCurveHandlePath', eventMode: 'none' });
  target: TextDisplay | undefined;
  /** The text's curve before the press. */
  private start: Point | undefined;
  private isDragging = false;
  /**
   * Remembers that the transformer was hidden here, so that one hidden for another reason isn't
   * shown by the release.
   */
  private hasHidTransformer = false;
  /** Where the handle is shown if its own place can't be reached. */
  private reachable: Point | undefined;

  constructor(
    private readonly context: CanvasContext,
    options: Partial<TextCurveOptions>,
  ) {
    super({ label: 'textCurve', zIndex: 1 });
    // A shallow merge: a padding given by the host replaces the default as a whole, and its absent
    // sides count as 0 later.
    this.options = { ...TEXT_CURVE_DEFAULTS, ...options };
    this.handle = new TextCurveHandle(this.handleStyle, this.options.cursor, {
      onPress: () => this.onHandlePointerDown(),
      onDrag: (point) => this.onHandleDrag(point),
      onRelease: (isCancelled) => this.onHandlePointerUp(isCancelled),
    });
    this.handle.visible = false;
    this.handle.on('DOUBLE_CLICK', () => this.onHandleDoubleClick());
    this.addChild(this.handlePathGraphics, this.handle);
    // Pixi calls this whenever the container is rendered, so the handle follows zooming and
    // panning without further events.
    this.onRender = () => this.draw();
  }

  private get handleStyle(): TextCurveHandleStyle {
    const { handleModes, defaultHandleMode } = this.context.selection.transformer.options;
    const own = handleModes[defaultHandleMode]?.handleStyle;
    // Later styles win: the defaults, then those of the transformer's default mode, then the
    // host's own.
    return { ...defaultHandleStyle, ...own, ...this.options.styleOpts };
  }

  get group(): readonly unknown[] {
    return this.context.selection.displays;
  }

  // The place of the handle.

  onSelectedGroupChange(): void {
    const [display, ...others] = this.context.selection.displays;
    const target = display instanceof TextDisplay && others.length === 0 ? display : undefined;
    if (target !== this.target) {
      // Cancelled while the old text is still the target, because the release handler works on
      // this.target and would otherwise put the old curve on the new text.
      this.handle.cancel();
      this.target = target;
      this.reachable = this.options.autoAdjustOnSelect ? this.findReachable() : undefined;
    }
    this.draw();
  }

  /** Called when the text was changed or moved elsewhere. */
  follow(): void {
    // During a press the handle belongs to the pointer, so its place isn't worked out again.
    if (!this.start && this.options.autoAdjustOnSelect) this.reachable = this.findReachable();
  }

  draw(): void {
    const { handle, target } = this;
    handle.visible = this.isShown;
    // A visible handle implies a target, as isShown is false without one.
    if (handle.visible) handle.position.copyFrom(this.getHandleGlobalPt(target!));
  }

  private get isShown(): boolean {
    const { target, options, context } = this;
    if (!options.handleEnabled || !target || target.destroyed || !target.enableTransform) return false;
    const { minSize } = this.handle.handleStyle;
    const { width, height } = context.selection.transformer.groupBounds.innerBounds;
    // With a minSize of 20, a text of 100 by 12 gets no handle. A minSize of 0 or less turns the
    // check off.
    return minSize <= 0 || Math.min(width, height) >= minSize;
  }

  private offsetOf({ style: { curveX, curveY } }: TextDisplay): Point {
    return { x: curveX, y: curveY };
  }

  private onScreen(text: TextDisplay, offset: Point): Point {
    const { x, y } = text.curveInfo?.curveAnchor ?? { x: 0, y: 0 };
    // The offset is added to the anchor before the matrix is applied, so it scales and turns with
    // the text.
    return applyMatrix(screenMatrix(text, this.context.view), { x: x + offset.x, y: y + offset.y });
  }

  getHandleGlobalPt(text: TextDisplay): Point {
    return this.onScreen(text, this.reachable ?? this.offsetOf(text));
  }

  /**
   * The reverse of onScreen: back into the text's units first, and then relative to the anchor.
   */
  toHandleLocalPt(text: TextDisplay, globalPoint: Point): Point {
    const { x, y } = applyMatrix(invertMatrix(screenMatrix(text, this.context.view)), globalPoint);
    const anchor = text.curveInfo?.curveAnchor ?? { x: 0, y: 0 };
    return { x: x - anchor.x, y: y - anchor.y };
  }

  isOutLimitRange(offset: Point): boolean {
    const { autoAdjustViewPadding: padding } = this.options;
    const sides = typeof padding === 'function' ? padding() : padding;
    // Without a padding, the handle isn't checked against the view at all, not even against its
    // edges.
    if (!sides || !this.target) return false;
    const { left = 0, top = 0, right = 0, bottom = 0 } = sides;
    const { width, height } = this.context.surface;
    const { x, y } = this.onScreen(this.target, offset);
    // In a surface 800 wide with 300 covered on the right, an x of 500 is still inside and 501 is
    // not.
    return x > width - right || x < left || y > height - bottom || y < top;
  }

  isOutLimitOffset({ x, y }: Point): boolean {
    const { autoAdjustMaxOffset: most } = this.options;
    // An infinite maximum turns this limit off. An offset exactly at the maximum is still allowed.
    return Number.isFinite(most) && (Math.abs(x) > most || Math.abs(y) > most);
  }

  /** The usual place on the same arc, if the handle itself is beyond the limits. */
  private findReachable(): Point | undefined {
    const { target } = this;
    if (!target?.curveInfo) return undefined;
    const offset = this.offsetOf(target);
    // Undefined means that the handle stays at its own place.
    if (!this.isOutLimitRange(offset) && !this.isOutLimitOffset(offset)) return undefined;
    return offsetOnArc(target.curveInfo, DEFAULT_CURVE_X);
  }

  // Dragging the handle.

  private tell(name: keyof NonNullable<TextCurveOptions['lifecycle']>): void {
    this.options.lifecycle?.[name]?.({ id: this.target?.id });
  }

  private onHandlePointerDown(): void {
    const { target } = this;
    if (!target) return;
    // Also marks the press as active, which onHandleDrag and follow rely on.
    this.start = this.offsetOf(target);
    if (this.options.drawPathWhenPointerDown) {
      this.drawHandlePath(target);
      this.hideTransformer();
    }
    this.tell('onPointerDown');
  }

  private onHandleDrag(globalPoint: Point): void {
    const { target } = this;
    if (!target || !this.start) return;
    const point = this.toHandleLocalPt(target, globalPoint);
    this.updateTextCurveHandle(target, this.applyStartThreshold(target, point));
    // Drawn after the text was changed, since the path is read from the text's curveInfo.
    this.drawHandlePath(target);
    if (!this.isDragging) {
      this.isDragging = true;
      // Needed if the press didn't hide it already. Otherwise this call changes nothing.
      this.hideTransformer();
      this.tell('onDragStart');
    }
    this.tell('onDrag');
    this.emit(TextCurveEvent.UPDATE as never);
  }

  /** Makes an almost straight text straight. */
  applyStartThreshold(text: TextDisplay, { x, y }: Point): Point {
    const { startThreshold } = this.options;
    const { c, d } = screenMatrix(text, this.context.view);
    // The length of (c, d) is the vertical scale from text to screen. At a threshold of 2 and a
    // scale of 4, heights below 0.5 units on either side count as flat.
    const isFlat = startThreshold > 0 && Math.abs(y) < startThreshold / Math.hypot(c, d);
    return { x, y: isFlat ? 0 : y };
  }

  updateTextCurveHandle(text: TextDisplay, { x, y }: Point): void {
    // A point that can't be computed must not get into the text's style.
    if (!Number.isFinite(x) || !Number.isFinite(y)) return;
    const [curveX, curveY] = [settled(x), settled(y)];
    this.reachable = undefined;
    text.parseJSON({ style: { curveX, curveY } });
    this.context.changes.step({ style: { curveX, curveY } });
  }

  private onHandlePointerUp(isCancelled: boolean): void {
    const { target, start, isDragging } = this;
    // The state is reset first, and the rest works with the values read above.
    this.start = undefined;
    this.isDragging = false;
    this.handlePathGraphics.clear();
    this.showTransformer();
    // A press without a move skips this part and reports only onPointerUp.
    if (target && start && isDragging && !target.destroyed) {
      if (isCancelled) this.updateTextCurveHandle(target, start);
      else this.commit(target, start);
      // Also sent after a cancelled drag, as its start was announced.
      this.tell('onDragEnd');
      this.emit(TextCurveEvent.END as never);
    }
    this.tell('onPointerUp');
  }

  private commit(target: TextDisplay, start: Point): void {
    const reachable = this.options.autoAdjustOnDragEnd && this.findReachable();
    // Moves the handle along the arc if it was dropped beyond the limits, before the comparison
    // and the record, so both see the final place.
    if (reachable) this.updateTextCurveHandle(target, reachable);
    // A drag that ends where it began leaves no record.
    if (!isSamePoint(start, this.offsetOf(target))) this.record(target, 'text_curve');
  }

  private record(text: TextDisplay, type: 'text_curve' | 'update'): void {
    const attributes = { style: { ...text.style } };
    // The action is empty because the text already has its new style. The style is copied, so
    // later assignments to the text's style don't reach the record.
    this.context.changes.run({ type, displays: [text], attributes }, () => {});
  }

  /** Makes the text straight again. */
  private onHandleDoubleClick(): void {
    this.handle.cancel();
    const { target } = this;
    // A text that is already straight is neither changed nor recorded, but the host still hears of
    // the double click.
    if (target?.curveInfo?.curveDir) {
      this.updateTextCurveHandle(target, { x: DEFAULT_CURVE_X, y: 0 });
      this.record(target, 'update');
    }
    this.tell('onDoubleClick');
  }

  drawHandlePath(text: TextDisplay): void {
    const { handlePath } = text.curveInfo ?? {};
    // Cleared even if there is no path to draw, so that an old one doesn't remain.
    const graphics = this.handlePathGraphics.clear();
    if (!handlePath) return;
    const { a, b, c, d, tx, ty } = screenMatrix(text, this.context.view);
    graphics.setFromMatrix(new Matrix(a, b, c, d, tx, ty));
    // As pixelLine comes last, the host's style can't turn it off, and the line stays thin at any
    // zoom.
    const style = { width: 1, color: 0, ...this.options.handlePathStyle, pixelLine: true };
    graphics.circle(handlePath.c.x, handlePath.c.y, handlePath.radius).stroke(style);
  }

  private hideTransformer(): void {
    const { transformer } = this.context.selection;
    const { autoHideTransformer, mountParent } = this.options;
    // A transformer that is already hidden returns here too, so the flag isn't set for it.
    if (!autoHideTransformer || mountParent === 'transformer' || !transformer.visible) return;
    transformer.visible = false;
    this.hasHidTransformer = true;
  }

  private showTransformer(): void {
    if (this.hasHidTransformer) this.context.selection.transformer.visible = true;
    this.hasHidTransformer = false;
  }
}
