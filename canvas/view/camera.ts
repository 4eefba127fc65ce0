/*
 * Holds the position and the scale of the container that carries the world, and uses them to
 * convert points between screen and world. Moves and zooms go through `updatePosition`, `zoomAt`,
 * `lookAt` and `align`, which change the transform and then emit a step through `report`. The
 * `fit` methods and `alignmentViewport` change it without emitting anything, so `align` can join a
 * zoom and a placement into a single event. The sizes and offsets in `screen` feed the functions
 * of `./fit`, which do the arithmetic for bounds, fitted zooms and aligned positions.
 */
import { Container } from 'pixi.js';
import type { ViewportConfig } from '../core/canvas-options';
import type { Point, Size } from '../geometry/types';
import { type HorizontalAlign, type VerticalAlign, ViewportAlignMode } from '../vocab/layout';
import {
  alignedPosition,
  fitHeightZoom,
  fitWidthZoom,
  fitZoom,
  type ScreenArea,
  type ViewBounds,
  viewBounds,
} from './fit';

/** Sent with `{ viewport }`: "moved" and "zoomed" at each step, the others when the user lets go. */
export const ViewStep = {
  MOVED: 'moved',
  ZOOMED: 'zoomed',
  MOVED_END: 'moved-end',
  ZOOMED_END: 'zoomed-end',
} as const;
export type ViewStep = (typeof ViewStep)[keyof typeof ViewStep];

type CameraOptions = ViewportConfig & Record<'minScale' | 'maxScale' | 'fitOffsetRatio', number>;

/** Which part of the world the screen shows: moved, zoomed, fitted and aligned. */
export class Camera extends Container {
  readonly screen: ScreenArea;
  readonly minScale: number;
  readonly maxScale: number;
  worldWidth: number;
  worldHeight: number;
  private readonly fitOffsetRatio: number;
  private readonly alignMode: ViewportAlignMode;
  /** Where the last fit has put the world. */
  private fitted: Point & { zoom: number } = { x: 0, y: 0, zoom: 0 };

  /**
   * Nothing is fitted yet: the container starts at scale 1 while `fitted.zoom` is 0, so `isFitted`
   * is false until `align` has run.
   */
  constructor(options: CameraOptions, { width, height }: Size) {
    super({ isRenderGroup: true, sortableChildren: true, label: 'viewport' });
    const { offsetX = 0, offsetY = 0, offsetRight = 0, offsetBottom = 0 } = options;
    this.screen = { width, height, offsetX, offsetY, offsetRight, offsetBottom };
    this.minScale = options.minScale;
    this.maxScale = options.maxScale;
    this.worldWidth = options.worldWidth;
    this.worldHeight = options.worldHeight;
    this.fitOffsetRatio = options.fitOffsetRatio;
    this.alignMode = options.align ?? ViewportAlignMode.CENTER;
  }

  /**
   * One axis is enough, because the methods here set the scale with a single number for both.
   */
  get zoom(): number {
    return this.scale.x;
  }

  /** Another name of `zoom`, which plugins use. */
  get scaled(): number {
    return this.zoom;
  }

  get center(): Point {
    return this.getViewCenter();
  }

  get screenWidth(): number {
    return this.screen.width;
  }

  get screenHeight(): number {
    return this.screen.height;
  }

  /**
   * The inverse of `toScreen`. With x = 100 and a zoom of 2, the screen's 300 is the world's (300
   * - 100) / 2 = 100. The zoom must not be 0.
   */
  toWorld({ x, y }: Point): Point {
    return { x: (x - this.x) / this.zoom, y: (y - this.y) / this.zoom };
  }

  toScreen({ x, y }: Point): Point {
    return { x: x * this.zoom + this.x, y: y * this.zoom + this.y };
  }

  getViewBounds(): ViewBounds {
    return viewBounds(this.screen, this.position, this.zoom);
  }

  getViewCenter(): Point {
    const { leftBound, rightBound, topBound, bottomBound } = this.getViewBounds();
    return { x: (leftBound + rightBound) / 2, y: (topBound + bottomBound) / 2 };
  }

  isPointInView({ x, y }: Point): boolean {
    const { leftBound, rightBound, topBound, bottomBound } = this.getViewBounds();
    return x >= leftBound && x <= rightBound && y >= topBound && y <= bottomBound;
  }

  updatePosition(x: number, y: number): void {
    this.position.set(x, y);
    this.report(ViewStep.MOVED);
  }

  panBy(dx: number, dy: number): void {
    this.updatePosition(this.x + dx, this.y + dy);
  }

  zoomAt(
    zoom: number,
    screen: Point = { x: this.screen.width / 2, y: this.screen.height / 2 },
    type?: string,
  ): void {
    this.setZoomAt(zoom, screen);
    this.report(ViewStep.ZOOMED, type);
  }

  /** Neither the user nor the host has moved the world since it was fitted. */
  get isFitted(): boolean {
    const { x, y, zoom } = this.fitted;
    return x === this.x && y === this.y && zoom === this.zoom;
  }

  /** Shows the point of the world in the middle of the area that no bar covers. */
  lookAt({ x, y }: Point, zoom: number): void {
    // The scale comes first, as the view's centre in the next line depends on it. If the centre is
    // then at 50, the wanted point at 80 and the zoom is 2, the world moves by (50 - 80) * 2 = -60
    // pixels.
    this.scale.set(this.limitZoom(zoom));
    const center = this.getViewCenter();
    this.position.set(this.x + (center.x - x) * this.zoom, this.y + (center.y - y) * this.zoom);
    this.report(ViewStep.ZOOMED);
  }

  /**
   * Zooms around a point of the screen, which keeps showing the same point of the world. From
   * position 0 and zoom 1, zooming to 2 at 100 gives the position 100 - 100 * 2 = -100, and (100 +
   * 100) / 2 is 100 again.
   */
  private setZoomAt(zoom: number, screen: Point): void {
    // Has to be read before the scale changes, or it would be another point of the world.
    const fixed = this.toWorld(screen);
    const limited = this.limitZoom(zoom);
    this.scale.set(limited);
    // Uses the limited zoom, not the requested one; otherwise the point would drift once a limit
    // is reached.
    this.position.set(screen.x - fixed.x * limited, screen.y - fixed.y * limited);
  }

  private limitZoom(zoom: number): number {
    return Math.min(this.maxScale, Math.max(this.minScale, zoom));
  }

  /**
   * With `keepCenter` the middle of the whole screen stays in place, offsets not considered.
   * Without it the position is untouched, so the caller has to place the world afterwards.
   */
  private setZoom(zoom: number, keepCenter: boolean): this {
    if (keepCenter) this.setZoomAt(zoom, { x: this.screen.width / 2, y: this.screen.height / 2 });
    else this.scale.set(this.limitZoom(zoom));
    return this;
  }

  fit(
    keepCenter = false,
    width = this.worldWidth,
    height = this.worldHeight,
    ratio = this.fitOffsetRatio,
  ): this {
    return this.setZoom(fitZoom(this.screen, { width, height }, ratio), keepCenter);
  }

  /** Leaves the margin on both sides, unlike `fit`. */
  fitWidth(width = this.worldWidth, keepCenter = false): this {
    return this.setZoom(fitWidthZoom(this.screen, width, 2 * this.fitOffsetRatio), keepCenter);
  }

  fitHeight(height = this.worldHeight, keepCenter = false): this {
    return this.setZoom(fitHeightZoom(this.screen, height, 2 * this.fitOffsetRatio), keepCenter);
  }

  alignment(
    horizontal: HorizontalAlign,
    vertical: VerticalAlign,
    width: number,
    height: number,
    ratio: number,
  ): Point {
    return alignedPosition(this.screen, horizontal, vertical, { width, height }, ratio);
  }

  /**
   * Needs the final zoom, as the world's size is turned into screen pixels here. Call it after
   * fitting, as `align` does.
   */
  alignmentViewport(horizontal: HorizontalAlign, vertical: VerticalAlign): void {
    const width = this.worldWidth * this.zoom;
    const height = this.worldHeight * this.zoom;
    this.position.copyFrom(this.alignment(horizontal, vertical, width, height, this.fitOffsetRatio));
  }

  align(mode: ViewportAlignMode = this.alignMode): void {
    if (mode === ViewportAlignMode.TOP_LEFT) {
      this.fit(true).position.set(this.screen.offsetX, this.screen.offsetY);
    } else if (mode === ViewportAlignMode.WIDTH) {
      this.fitWidth().alignmentViewport('center', 'top');
    } else if (mode === ViewportAlignMode.HEIGHT) {
      this.fitHeight().alignmentViewport('left', 'center');
    } else {
      this.fit(true).alignmentViewport('center', 'center');
    }
    // Stored before the report, so a listener that asks `isFitted` during the event already gets
    // true. The position is read back from the container, which makes the exact comparison there
    // work.
    this.fitted = { x: this.x, y: this.y, zoom: this.zoom };
    this.report(ViewStep.ZOOMED);
  }

  /**
   * An absent or empty `type` is left out of the event's data altogether.
   */
  report(step: ViewStep, type?: string): void {
    this.emit(step, type ? { viewport: this, type } : { viewport: this });
  }
}
