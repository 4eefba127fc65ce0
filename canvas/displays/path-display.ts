/*
 * Shows SVG path data as a display and reads it from SVG elements, records or plain text. The text
 * is the source: it is parsed when first needed, the result goes to the base class through
 * buildPath(), and draw() then derives facts such as closedness from the contours. parsePath() and
 * parseShape() both store new text through _setDPath(), which can also transform it and make up
 * for that in the display's transform. The subclass differs mainly in how curves are cut into
 * lines.
 */
import type { Container } from 'pixi.js';
import { createTaggedLogger } from '@/common/log';
import { CurveSampler } from '../geometry/curve-sampler';
import type { CurveOptions } from '../geometry/curve-settings';
import { FillRule } from '../geometry/fill-rule';
import { invertMatrix, multiplyMatrices } from '../geometry/matrix';
import { PathData, parsePathString } from '../geometry/path-data';
import { getPathSizeLimitMatrix } from '../geometry/path-size-limit';
import { transformPath } from '../geometry/svg-path';
import type { Matrix, Point, Rect } from '../geometry/types';
import { type DashPattern, dashContour } from '../path/dashes';
import { areContoursClosed, type Contour, isOutlineWithoutArea } from '../path/outline';
import type { DisplayPatch } from '../vocab/display-json';
import { DisplayType, ViewType } from '../vocab/display-types';
import { DisplayEvent } from '../vocab/events';
import { registerDisplay } from './factory';
import { boxOfLines, type GraphicRecord, KGraphic } from './k-graphic';
import { combinePoints, pointsInContainer } from './real-points';
import { readSvgPoints, type SvgShape } from './svg-shape';
import { setTransformFromMatrix } from './transforms';

const log = createTaggedLogger('[display]');

export interface DPathOptions {
  /** Shrinks a larger path into a square of this size. The display's scale makes up for it. */
  maxSize?: number;
  /** Applied to the path and taken out of the display's transform, so that it looks the same. */
  matrix?: Matrix;
  /** The number of decimals in the transformed path. */
  fractionPrecision?: number;
}

interface PathOptions {
  fillRule?: FillRule;
  /** By default this is found out from the ends of the contours. */
  isClosePath?: boolean;
}

export type PathRecord = GraphicRecord & {
  type: typeof DisplayType.PATH;
  dPath: string;
  fillRule: FillRule;
  isCompoundPath: boolean;
  /** Always empty. Only polygons have points. */
  points: [];
  /** The display's origin in the container, 0 without a parent. */
  graphicX: number;
  graphicY: number;
};

/** Any shape that SVG path data can describe. */
export class PathDisplay extends KGraphic {
  fillRule: FillRule = FillRule.NONZERO;
  isCompoundPath = false;
  /** True for shapes without area: a line, or lines that run back over themselves. */
  isNoArea = false;
  private text = '';
  private parsed?: PathData;
  private dashes: DashPattern = {};

  constructor(record?: DisplayPatch) {
    super();
    this.init(record, { type: DisplayType.PATH });
  }

  get dPath(): string {
    return this.text;
  }

  set dPath(text: string) {
    // The same text keeps the parsed object, and draw() tells by that object's identity whether
    // the path has changed.
    if (text !== this.text) this.parsed = undefined;
    this.text = text;
  }

  get pathData(): PathData {
    if (!this.parsed) {
      // Text that can't be parsed is cached as an empty path too, so the error is logged once for
      // each new text, not at each access.
      this.parsed = parsePathString(this.text);
      if (this.text && this.parsed.commands.length === 0) log.error('Error parsing path data:', this.text);
    }
    return this.parsed;
  }

  protected override buildPath(): PathData {
    return this.pathData;
  }

  protected override get drawnFillRule(): FillRule {
    return this.fillRule;
  }

  protected override measure(bounds: Rect): Rect {
    return boxOfLines(bounds);
  }

  override draw(): void {
    // Compared before super.draw(), which brings the shape up to date. For the same path the
    // derived fields stay, so an isClosePath that was given to parsePath() survives later redraws.
    const isSamePath = this.shape?.path === this.pathData;
    super.draw();
    if (isSamePath) return;
    const { contours, bounds } = this.shape!;
    this.isClosePath = areContoursClosed(contours, bounds);
    this.isCompoundPath = contours.length > 1;
    this.isNoArea = isOutlineWithoutArea(contours);
  }

  /** Changes the display's path. Options that aren't given stay. */
  updatePath({
    dPath = this.dPath,
    fillRule,
    ...options
  }: DPathOptions & PathOptions & { dPath?: string }): void {
    this.parsePath(dPath, { fillRule }, options);
  }

  parsePath(text: string, { fillRule, isClosePath }: PathOptions = {}, options?: DPathOptions): void {
    this._setDPath(text, options);
    this.fillRule = fillRule ?? this.fillRule;
    this.draw();
    // Set after draw(), which has just worked out the value for a new path, so that the caller's
    // choice wins. A polyline whose ends meet thus stays open.
    this.isClosePath = isClosePath ?? this.isClosePath;
  }

  _setDPath(text: string, { maxSize, matrix, fractionPrecision }: DPathOptions = {}): string {
    // A size limit that yields a matrix takes precedence over the given matrix. The two aren't
    // combined.
    const change = (maxSize && getPathSizeLimitMatrix({ dPath: text, maxSize })) || matrix;
    this.dPath = text && change ? transformPath(text, change, { fractionPrecision }).toString() : text;
    if (text && change) {
      // The inverse cancels the change to the path. If the path is halved, a corner at 100 is
      // stored as 50 and a display scale of 1 becomes 2, so the corner still appears at 100. The
      // local transform is updated first, as PixiJS doesn't recompute it at each change of
      // position or scale.
      this.updateLocalTransform();
      setTransformFromMatrix(this, multiplyMatrices(this.localTransform, invertMatrix(change)));
    }
    return this.dPath;
  }

  /** Dashes for the hairline of the laser view. */
  lineTextureStyle(dashes: DashPattern): void {
    this.dashes = dashes;
  }

  override hairlines(contours: Contour[]): Contour[] {
    return contours.flatMap((contour) => dashContour(contour, this.dashes));
  }

  override transformCommit(type?: string): void {
    if (type === 'translate') this.emit(DisplayEvent.ATTRS_CHANGED, 'matrix');
    else super.transformCommit(type);
  }

  override hasVisiblePaintArea(): boolean {
    // In the print view, a shape without area can only show through its stroke, so its fill
    // doesn't count.
    if (this.viewType === ViewType.PRINT && this.isNoArea && !this.isStrokeStyleVisible()) return false;
    return super.hasVisiblePaintArea();
  }

  override toJSON(relativeContainer: Container): PathRecord {
    const record = super.toJSON(relativeContainer);
    return Object.assign(record, {
      type: DisplayType.PATH,
      points: [] as [],
      dPath: this.dPath,
      fillRule: this.fillRule,
      graphicX: this.parent ? record.offsetX : 0,
      graphicY: this.parent ? record.offsetY : 0,
      isCompoundPath: this.isCompoundPath,
    });
  }

  protected override parseShape({ dPath, fillRule, maxSize }: DisplayPatch & PathPatch): boolean {
    if (dPath === undefined || dPath === this.dPath) return false;
    this._setDPath(dPath, { maxSize });
    this.fillRule = fillRule ?? this.fillRule;
    return true;
  }

  embedPath(element: SVGPathElement, fillRule?: FillRule, options?: DPathOptions): this {
    const ownRule = element.getAttribute('fill-rule') as FillRule | null;
    // The argument goes before the element's own attribute. With neither, the display keeps its
    // fill rule. A missing d gives an empty path.
    this.parsePath(element.getAttribute('d') ?? '', { fillRule: fillRule ?? ownRule ?? undefined }, options);
    return this;
  }

  embedPoly(element: SVGPolygonElement | SVGPolylineElement, fillRule?: FillRule): void {
    const points = readSvgPoints(element);
    // Fewer than four numbers are less than two points, so there is no line to draw and the
    // display stays as it was.
    if (points.length < 4) return;
    const isClosePath = element.tagName.toLowerCase() === 'polygon';
    this.exportOption.removeSamePoint = false;
    // In SVG, further pairs after an M are lines. A polygon through (0, 0), (10, 0) and (10, 10)
    // gives M0 0 10 0 10 10Z.
    this.parsePath(`M${points.join(' ')}${isClosePath ? 'Z' : ''}`, { isClosePath, fillRule });
  }

  embedRect(
    { x, y, width, height }: SVGRectElement,
    { rx = 0, ry = 0, fillRule }: { rx?: number; ry?: number; fillRule?: FillRule } = {},
  ): void {
    const path = new PathData();
    // These values are in user units, whatever unit the attribute uses: a width of 1in arrives as
    // 96.
    const box = [x, y, width, height].map((length) => length.baseVal.value) as [
      number,
      number,
      number,
      number,
    ];
    if (rx === 0 || ry === 0) path.rect(...box);
    else path.roundRect(...box, [rx, ry]);
    this.parsePath(path.toString(), { isClosePath: true, fillRule });
  }

  /** One complete list for each contour. */
  override getRealPoints(relativeContainer?: Container): Point[][] {
    return this.outlinePoints().map((contour) =>
      pointsInContainer(combinePoints(contour), this, relativeContainer),
    );
  }

  override getSVGShape(): SvgShape {
    return { tag: 'path', attrs: { d: this.dPath, 'fill-rule': this.fillRule } };
  }
}

/** A path whose curves are cut into lines by its own settings, not by what the screen needs. */
export class CurvePathDisplay extends PathDisplay {
  curveSetting: CurveOptions;

  constructor({ curveSetting, dataJSON }: { curveSetting?: CurveOptions; dataJSON?: DisplayPatch } = {}) {
    // No record is passed here, as the base constructor calls init() before curveSetting has a
    // value. The init() below applies the record.
    super();
    this.curveSetting = curveSetting ?? { adaptive: false, defaultSegments: 8 };
    this.init(dataJSON, { type: DisplayType.PATH });
  }

  protected override curvePrecision(): CurveSampler {
    return new CurveSampler(this.curveSetting);
  }

  protected override outlinePoints(): Contour[] {
    // Uses the contours as they were drawn, so that the points follow the curve settings too.
    // Without a shape the list is empty.
    return this.shape?.contours ?? [];
  }

  override draw(): void {
    super.draw();
    // Overrules what the base class found, so the print view's check for shapes without area
    // doesn't apply here.
    this.isNoArea = false;
  }
}

interface PathPatch {
  dPath?: string;
  fillRule?: FillRule;
  maxSize?: number;
}

registerDisplay(DisplayType.PATH, (record) =>
  record?.curveSetting
    ? new CurvePathDisplay({ curveSetting: record.curveSetting, dataJSON: record })
    : new PathDisplay(record),
);
