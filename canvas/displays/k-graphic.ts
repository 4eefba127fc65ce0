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

/** What the records of all vector displays hold. */
export type GraphicRecord = DisplayJSON & {
  /** As the display shows, with its scale. */
  width: number;
  height: number;
  isFill: boolean;
  lineColor?: number;
  fillColor?: number;
};

/** Something to press even where a display has no width or height. */
const MIN_HIT_SIZE = 1;

/** The base of all vector displays: a class gives the path, this one draws, paints, measures and hits it. */
export abstract class KGraphic extends Display {
  override type: string = DisplayType.LINE;
  override enableFill = globalManager.enableFill;
  override displayStyle: DisplayStyle = copyData(defaultDisplayStyle);
  originWidth = 0;
  originHeight = 0;
  isHighlight = false;
  /** The gradient editor that lies over the display, while there is one. */
  scaleLine?: {
    updateEndPoints(rotation: number): void;
    replaceAttachedDisplay(newDisplay: KGraphic, oldDisplay: KGraphic): void;
  };
  protected shape?: DrawnShape;
  private readonly view = new GraphicView(this);
  private readonly box = new Bounds(0, 0, 0, 0);
  /** Millimetres a unit, when the path was cut into lines. */
  private drawnScale = 1;
  private fillGradient?: GradientCanvas;
  private strokeGradient?: GradientCanvas;

  constructor() {
    super();
    this.eventMode = 'static';
    // The parts are no targets of their own.
    this.interactiveChildren = false;
  }

  /** The outline in the display's own coordinates. */
  protected abstract buildPath(): PathData;

  protected get drawnFillRule(): FillRule {
    return FillRule.NONZERO;
  }

  /** Called at the end of each class's constructor, when its fields are there to be set; `own` wins over the record. */
  protected init(record: DisplayPatch | undefined, own: { type: DisplayType; isClosePath?: boolean }): void {
    if (record) {
      this.parseJSON(record);
      if (!this.shape) this.draw();
    }
    Object.assign(this, own);
  }

  /** Builds the outline anew. Colours don't need it, new parameters do. */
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

  /** Shows the display as its colours and its view ask for. */
  reDraw(): void {
    if (this.shape) this.view.update(this.shape);
  }

  /** The display's own box from that of its path. */
  protected measure(bounds: Rect): Rect {
    return bounds;
  }

  protected setUpHitArea(): void {
    this.addHitArea();
  }

  protected curvePrecision(): number | CurveSampler {
    return CURVE_TOLERANCE / this.drawnScale;
  }

  /** The panned container is a render group; what lies in it counts in millimetres. */
  private worldScale(): number {
    let scale = 1;
    for (let at: Container | null = this; at && !at.isRenderGroup; at = at.parent) {
      scale *= Math.max(Math.abs(at.scale.x), Math.abs(at.scale.y));
    }
    return scale || 1;
  }

  /** The contours as the hairline of the laser view shows them. */
  hairlines(contours: Contour[]): Contour[] {
    return contours;
  }

  /** Whether the display has grown so much that its curves show corners. */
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

  /** The outline lights up while the pointer is over the display. */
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

  /** Takes the class's own fields from a record; answers whether they change the outline. */
  protected abstract parseShape(record: DisplayPatch): boolean;

  // While a tool draws the display.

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

  /** On each step of a transform. */
  transformUpdate(): void {}

  /** When a transform has ended. */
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

  /** A band along a segment. */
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

  /** Asked by the scene graph where there is no hit area. */
  containsPoint(point: Point): boolean {
    return this.containsPointExact(point);
  }

  /** The SVG element that draws the outline, without transform and paints. */
  getSVGShape(_options?: SvgShapeOptions): SvgShape {
    return { tag: 'path', attrs: { d: this.toPathData().toString() } };
  }

  /** A copy of the outline, in the display's own coordinates. */
  toPathData(): PathData {
    return (this.shape?.path ?? this.buildPath()).clone();
  }

  /** The contours of the outline, cut as finely as the curve settings ask for. */
  protected outlinePoints(): Contour[] {
    return outlineOf(this.toPathData(), new CurveSampler()).contours;
  }

  /** How much there is to draw. */
  countGraphicsPoints(): number {
    return this.shape?.contours.reduce((sum, contour) => sum + contour.length / 2, 0) ?? 0;
  }

  getOriginalPoints(): number[] {
    return this.outlinePoints().flat();
  }

  /** The outline's points, in the coordinates of the container when one is given. */
  getRealPoints(relativeContainer?: Container): Point[][] {
    return displayRealPoints(this, relativeContainer);
  }

  /** Adds the outline's points to the bounds, in the stage's coordinates. */
  getRealBounds(bounds: Box = emptyBounds()): Box {
    const matrix = worldMatrix(this);
    for (const contour of this.shape?.contours ?? []) addPointsToBounds(bounds, contour, matrix);
    return bounds;
  }

  /** The same with the stroke of the print view. */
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

  /** The matrix whose scale and skew a stroke undoes. */
  getRelativeTransform(): Matrix {
    this.updateLocalTransform();
    return this.localTransform;
  }

  /** Where it paints its fill, when that isn't among its own parts. */
  get layerOfAreas(): RenderLayer | undefined {
    return undefined;
  }

  /**
   * What the display's gradients span. A stroke is painted in a frame of its own, to which the matrix leads from the
   * display's coordinates. Displays that share one gradient, as the signs of a text do, answer the same area.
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

  override destroy(options?: DestroyOptions): void {
    if (this.destroyed) return;
    this.view.destroy();
    super.destroy(options);
    this.fillGradient?.destroy();
    this.strokeGradient?.destroy();
  }
}

type GraphicPatch = Partial<GraphicRecord> & { viewType?: ViewType; enableFill?: boolean };

/** A box without area could be neither scaled nor pressed: a missing side gets a little length. */
export function withoutZeroSide({ x, y, width, height }: Rect): Rect {
  return { x, y, width: width || 0.001, height: height || 0.001 };
}

/** A line may be level or upright. Without any length it shows nothing, and no job could tell where it lies. */
export const boxOfLines = (bounds: Rect): Rect =>
  bounds.width === 0 && bounds.height === 0 ? bounds : withoutZeroSide(bounds);
