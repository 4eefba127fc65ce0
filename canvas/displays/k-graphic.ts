import {
  Bounds,
  Color,
  type Container,
  type DestroyOptions,
  type FederatedPointerEvent,
  type IHitArea,
  Polygon,
  Rectangle,
  type RenderLayer,
} from 'pixi.js';
import { copyData } from '@/common/plain-data';
import { CurveSampler } from '../geometry/curve-sampler';
import { FillRule } from '../geometry/fill-rule';
import { PathData } from '../geometry/path-data';
import { boundsToRect, emptyBounds } from '../geometry/rects';
import type { Bounds as Box, Matrix, Point, Rect } from '../geometry/types';
import {
  type GradientTexture,
  renderFillGradientTexture,
  renderStrokeGradientTexture,
} from '../paint/gradient-painter';
import { type Contour, CURVE_TOLERANCE, contoursContain, outlineOf } from '../path/outline';
import { defaultDisplayStyle } from '../vocab/defaults';
import type { DisplayJSON, DisplayPatch } from '../vocab/display-json';
import type { DisplayStyle } from '../vocab/display-style';
import { DisplayType, type ViewType } from '../vocab/display-types';
import { DisplayEvent, DrawEvent } from '../vocab/events';
import { Display, settled } from './display';
import { globalManager } from './global-manager';
import { type GradientArea, GradientCanvas } from './gradient-canvas';
import { type DrawnShape, GraphicView } from './graphic-view';
import { scaleAndSkew } from './print-stroke';
import { addPointsToBounds, displayRealPoints } from './real-points';
import type { SvgShape, SvgShapeOptions } from './svg-shape';
import { worldMatrix } from './transforms';

/** The common fields of all vector displays' records. */
export type GraphicRecord = DisplayJSON & {
  /** The size as it is shown, including the scale. */
  width: number;
  height: number;
  isFill: boolean;
  lineColor?: number;
  fillColor?: number;
};

/** The smallest area that can be hit, for displays without width or height. */
const MIN_HIT_SIZE = 1;

/** The base of all vector displays. A subclass provides the path; this class draws, paints, measures and hit-tests it. */
export abstract class KGraphic extends Display {
  override type: string = DisplayType.LINE;
  override enableFill = globalManager.enableFill;
  override displayStyle: DisplayStyle = copyData(defaultDisplayStyle);
  originWidth = 0;
  originHeight = 0;
  isHighlight = false;
  /** The gradient editor that is open on the display, if any. */
  scaleLine?: {
    updateEndPoints(rotation: number): void;
    replaceAttachedDisplay(newDisplay: KGraphic, oldDisplay: KGraphic): void;
  };
  protected shape?: DrawnShape;
  private readonly view = new GraphicView(this);
  private readonly box = new Bounds(0, 0, 0, 0);
  /** How many millimetres a unit had when the path was last cut into lines. */
  private drawnScale = 1;
  private fillGradient?: GradientCanvas;
  private strokeGradient?: GradientCanvas;

  constructor() {
    super();
    this.eventMode = 'static';
    // The parts can't be hit on their own.
    this.interactiveChildren = false;
  }

  /** The outline in the display's own coordinates. */
  protected abstract buildPath(): PathData;

  protected get drawnFillRule(): FillRule {
    return FillRule.NONZERO;
  }

  /**
   * To be called at the end of each subclass's constructor, as fields that are initialized later would overwrite the
   * record's. `own` overrides the record.
   */
  protected init(record: DisplayPatch | undefined, own: { type: DisplayType; isClosePath?: boolean }): void {
    if (record) {
      this.parseJSON(record);
      if (!this.shape) this.draw();
    }
    Object.assign(this, own);
  }

  /** Rebuilds the outline. Needed after new parameters, but not after new colours. */
  draw(): void {
    this.drawPath(this.buildPath());
  }

  clear(): void {
    this.drawPath(new PathData());
  }

  undo(): void {
    this.clear();
  }

  private drawPath(path: PathData): void {
    this.drawnScale = this.worldScale();
    const outline = outlineOf(path, this.curvePrecision());
    this.shape = { path, fillRule: this.drawnFillRule, ...outline };
    const { x, y, width, height } = this.measure(outline.bounds);
    this.box.set(x, y, x + width, y + height);
    this.boundsArea = new Rectangle(x, y, width, height);
    this.setUpHitArea();
    this.reDraw();
  }

  /** Updates the display after a change of its colours or its view. */
  reDraw(): void {
    if (this.shape) this.view.update(this.shape);
  }

  /** Computes the display's own box from the box of its path. */
  protected measure(bounds: Rect): Rect {
    return bounds;
  }

  protected setUpHitArea(): void {
    this.addHitArea();
  }

  protected curvePrecision(): number | CurveSampler {
    return CURVE_TOLERANCE / this.drawnScale;
  }

  /**
   * How many millimetres a unit of the display has. The container that is panned is a render group, and its content is
   * measured in millimetres.
   */
  private worldScale(): number {
    let scale = 1;
    for (let at: Container | null = this; at && !at.isRenderGroup; at = at.parent) {
      scale *= Math.max(Math.abs(at.scale.x), Math.abs(at.scale.y));
    }
    return scale || 1;
  }

  /** The contours for the hairline of the laser view. */
  hairlines(contours: Contour[]): Contour[] {
    return contours;
  }

  /** Whether the display has grown so much that its curves look angular. */
  protected isCoarse(): boolean {
    return !!this.shape && this.worldScale() > 2 * this.drawnScale;
  }

  override refineCurves(): void {
    if (this.isCoarse()) this.draw();
  }

  override getLocalBounds(): Bounds {
    return this.box;
  }

  getRenderColor(): { lineColor: number; fillColor: number } {
    const { lineColor = 0, fillColor = 0, skipLayerColor } = this.config;
    if (!this.layerColor || skipLayerColor) return { lineColor, fillColor };
    const color = Color.shared.setValue(this.layerColor).toNumber();
    return { lineColor: color, fillColor: color };
  }

  toggleFill(isFill = this.isFill, redraw = true): void {
    this.isFill = isFill;
    if (redraw) this.reDraw();
  }

  /** Highlights the outline while the pointer is over the display. */
  highlightBound(): void {
    this.isHighlight = true;
    this.reDraw();
  }

  reset(): void {
    this.isHighlight = false;
    this.reDraw();
  }

  override toJSON(relativeContainer: Container): GraphicRecord {
    const record = super.toJSON(relativeContainer);
    return {
      ...record,
      width: settled(record.scale.x * this.box.width),
      height: settled(record.scale.y * this.box.height),
      isFill: this.isFill,
      lineColor: this.config.lineColor,
      fillColor: this.config.fillColor,
    };
  }

  override parseJSON(record: DisplayPatch): void {
    super.parseJSON(record);
    const { config } = this;
    const { viewType, enableFill, isFill, lineColor, fillColor, width, height } = record as GraphicPatch;
    config.viewType = viewType ?? config.viewType;
    config.lineColor = lineColor ?? config.lineColor;
    config.fillColor = fillColor ?? config.fillColor;
    this.enableFill = enableFill ?? this.enableFill;
    this.isFill = isFill ?? this.isFill;
    if (width !== undefined) this.originWidth = width / this.scale.x;
    if (height !== undefined) this.originHeight = height / this.scale.y;
    if (this.parseShape(record) || this.isCoarse()) this.draw();
    else this.reDraw();
  }

  /** Takes the subclass's own fields from a record. Returns whether they change the outline. */
  protected abstract parseShape(record: DisplayPatch): boolean;

  // Used while a tool draws the display.

  start(point: Point, _event?: FederatedPointerEvent): void {
    this.emit(DrawEvent.DRAW_BEGIN, this);
    this.position.copyFrom(point);
  }

  end(_point?: Point, _event?: FederatedPointerEvent, _anchor?: Point): void {
    this.toggleFill();
    this.done();
  }

  done(): void {
    this.emit(DrawEvent.DRAW_DONE, this);
  }

  /** Called at each step of a transform. */
  transformUpdate(): void {}

  /** Called when a transform has ended. */
  transformCommit(_type?: string): void {
    if (this.isCoarse()) this.draw();
    else this.reDraw();
    this.emit(DisplayEvent.ATTRS_CHANGED, 'matrix');
  }

  addHitArea(area: IHitArea | number = MIN_HIT_SIZE): void {
    if (typeof area !== 'number') {
      this.hitArea = area;
      return;
    }
    const { x, y, width, height } = this.box;
    const growX = Math.max(0, area - width) / 2;
    const growY = Math.max(0, area - height) / 2;
    this.hitArea = new Rectangle(x - growX, y - growY, width + 2 * growX, height + 2 * growY);
  }

  /** Only a band along the segment can be hit. */
  addLineHitArea(from: Point, to: Point, halfWidth = 1): void {
    const angle = Math.atan2(to.y - from.y, to.x - from.x);
    const round = (value: number) => Math.round(value * 10) / 10 + 0;
    const dx = round(halfWidth * Math.sin(angle));
    const dy = round(-halfWidth * Math.cos(angle));
    this.hitArea = new Polygon([
      { x: from.x + dx, y: from.y + dy },
      { x: from.x - dx, y: from.y - dy },
      { x: to.x - dx, y: to.y - dy },
      { x: to.x + dx, y: to.y + dy },
    ]);
  }

  override containsPointExact(point: Point): boolean {
    return !!this.shape && contoursContain(this.shape.contours, this.shape.fillRule, point);
  }

  /** Called by the scene graph if there is no hit area. */
  containsPoint(point: Point): boolean {
    return this.containsPointExact(point);
  }

  /** The SVG element for the outline, without the transform and the colours. */
  getSVGShape(_options?: SvgShapeOptions): SvgShape {
    return { tag: 'path', attrs: { d: this.toPathData().toString() } };
  }

  /** A copy of the outline, in the display's own coordinates. */
  toPathData(): PathData {
    return (this.shape?.path ?? this.buildPath()).clone();
  }

  /** The contours of the outline, cut into lines according to the curve settings. */
  protected outlinePoints(): Contour[] {
    return outlineOf(this.toPathData(), new CurveSampler()).contours;
  }

  /** The number of points to draw. */
  countGraphicsPoints(): number {
    return this.shape?.contours.reduce((sum, contour) => sum + contour.length / 2, 0) ?? 0;
  }

  getOriginalPoints(): number[] {
    return this.outlinePoints().flat();
  }

  /** The outline's points, in the container's coordinates if one is given. */
  getRealPoints(relativeContainer?: Container): Point[][] {
    return displayRealPoints(this, relativeContainer);
  }

  /** Adds the outline's points to the bounds, in the stage's coordinates. */
  getRealBounds(bounds: Box = emptyBounds()): Box {
    const matrix = worldMatrix(this);
    for (const contour of this.shape?.contours ?? []) addPointsToBounds(bounds, contour, matrix);
    return bounds;
  }

  /** The bounds of the outline and its stroke in the print view, on the stage. */
  getStrokeRealBounds(): Box {
    const stroke = this.view.strokeMesh;
    const bounds = this.getRealBounds();
    if (stroke) addPointsToBounds(bounds, stroke.geometry.positions, worldMatrix(stroke));
    return bounds;
  }

  override getStrokeBounds(): Rectangle {
    const box = super.getStrokeBounds();
    const stroke = this.view.strokeMesh;
    return stroke ? box.enlarge(stroke.getBounds().rectangle) : box;
  }

  /** The matrix whose scale and skew a stroke has to undo to keep its width. */
  getRelativeTransform(): Matrix {
    this.updateLocalTransform();
    return this.localTransform;
  }

  /** The layer for the fill, if that isn't drawn together with the display. */
  get layerOfAreas(): RenderLayer | undefined {
    return undefined;
  }

  /**
   * The area that the display's gradients cover. For a stroke, `strokeFrame` leads from the display's coordinates to those
   * in which the stroke is painted. Displays that share one gradient, such as the signs of a text, return the same area.
   */
  protected gradientArea(strokeFrame?: Matrix): GradientArea {
    if (!strokeFrame) return { bounds: this.box.rectangle };
    const bounds = emptyBounds();
    for (const contour of this.shape!.contours) addPointsToBounds(bounds, contour, strokeFrame);
    return { bounds: withoutZeroSide(boundsToRect(bounds)) };
  }

  getFillGradientTexture(): GradientTexture | undefined {
    const area = this.gradientArea();
    if (!area.canvases) this.fillGradient ??= new GradientCanvas();
    const canvas = area.canvases?.fill ?? this.fillGradient;
    return canvas?.paint(renderFillGradientTexture, this.displayStyle, area);
  }

  getStrokeGradientTexture(): GradientTexture | undefined {
    const area = this.gradientArea(scaleAndSkew(this.getRelativeTransform()));
    if (!area.canvases) this.strokeGradient ??= new GradientCanvas();
    const canvas = area.canvases?.stroke ?? this.strokeGradient;
    return canvas?.paint(renderStrokeGradientTexture, this.displayStyle, area);
  }

  repaintIfBlank(): void {
    this.fillGradient?.repaintIfBlank();
    this.strokeGradient?.repaintIfBlank();
  }

  override destroy(options?: DestroyOptions): void {
    if (this.destroyed) return;
    this.view.destroy();
    super.destroy(options);
    this.fillGradient?.destroy();
    this.strokeGradient?.destroy();
  }
}

type GraphicPatch = Partial<GraphicRecord> & { viewType?: ViewType; enableFill?: boolean };

/** Gives a side of length 0 a tiny length: a box without area could be neither scaled nor hit. */
export function withoutZeroSide({ x, y, width, height }: Rect): Rect {
  return { x, y, width: width || 0.001, height: height || 0.001 };
}

/**
 * The box of lines, which may be level or upright. If it has no length at all, it stays so: such a line shows nothing, and a
 * job couldn't tell where it lies.
 */
export const boxOfLines = (bounds: Rect): Rect =>
  bounds.width === 0 && bounds.height === 0 ? bounds : withoutZeroSide(bounds);
