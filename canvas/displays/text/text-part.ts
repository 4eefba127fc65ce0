import type { RenderLayer } from 'pixi.js';
import { windForward } from '../../geometry/contour-direction';
import { invertMatrix, matrixOf, multiplyMatrices } from '../../geometry/matrix';
import type { PathData } from '../../geometry/path-data';
import { boundsToRect, pointsBounds, rectCorners } from '../../geometry/rects';
import { polygonArea } from '../../geometry/segments';
import type { Matrix } from '../../geometry/types';
import type { DisplayStyle } from '../../vocab/display-style';
import { DisplayType } from '../../vocab/display-types';
import type { GradientArea } from '../gradient-canvas';
import { type KGraphic, withoutZeroSide } from '../k-graphic';
import { PathDisplay } from '../path-display';
import { scaleAndSkew } from '../print-stroke';

/** In square millimetres. */
const NO_AREA = 1e-6;
/** In millimetres, at the size of the font data. Many fonts contain specks that nobody sees. */
const SPECK = 0.1;

const isBareLine = (contour: readonly number[]): boolean =>
  polygonArea(contour) < NO_AREA && contour.some((value, at) => Math.abs(value - contour[at % 2]!) > SPECK);

/** What a part needs from its text. */
export interface PartOwner extends KGraphic {
  readonly partStyle: DisplayStyle;
  readonly gradientCanvases: GradientArea['canvases'];
  /** A layer above the strokes of all parts. */
  readonly layerOfSigns: RenderLayer;
}

/**
 * A sign of a text, or the merged outline of all signs. It is painted in the text's style, and gradients cover the whole
 * text.
 */
export class TextPart extends PathDisplay {
  /** False for outlines that are mere lines. */
  canFill = true;
  private drawn?: PathData;
  private wound?: PathData;

  constructor(
    private readonly owner: PartOwner,
    readonly sign = '',
  ) {
    super();
    this.type = DisplayType.PATH;
    this.eventMode = 'none';
    this.follow();
  }

  /**
   * In some fonts, a few letters are drawn in the opposite direction. Where they touch their neighbours, the path of the
   * whole text would have holes.
   */
  override get pathData(): PathData {
    const drawn = super.pathData;
    if (drawn !== this.drawn) this.wound = windForward(drawn);
    this.drawn = drawn;
    return this.wound!;
  }

  /** Takes over the text's style. `reDraw` then shows it. */
  follow(): void {
    const text = this.owner;
    this.displayStyle = text.partStyle;
    this.config = text.config;
    this.isFill = text.isFill;
    this.enableFill = text.enableFill && this.canFill;
    this.layerTag = text.layerTag;
    this.layerColor = text.layerColor;
    this.isHighlight = text.isHighlight;
  }

  /** Whether some lines have no area, so that a union would lose them. */
  get hasBareLines(): boolean {
    const contours = this.shape?.contours ?? [];
    return contours.length > 0 && (!this.isClosePath || contours.some(isBareLine));
  }

  /** Keeps the stroke's width when the text is scaled. */
  override getRelativeTransform(): Matrix {
    return multiplyMatrices(this.owner.getRelativeTransform(), super.getRelativeTransform());
  }

  /**
   * With an outside stroke, areas are drawn above all strokes. Otherwise a sign's stroke would cover a part of the sign
   * before.
   */
  override get layerOfAreas(): RenderLayer | undefined {
    const isOutside = this.displayStyle.stroke?.alignment === 1 && this.isStrokeStyleVisible();
    return isOutside ? this.owner.layerOfSigns : undefined;
  }

  protected override gradientArea(strokeFrame?: Matrix): GradientArea {
    const text = this.owner;
    const { gradientCanvases: canvases } = text;
    const box = text.getLocalBounds().rectangle;
    const toText = super.getRelativeTransform();
    if (!strokeFrame) return { bounds: withoutZeroSide(box), matrix: toText, canvases };
    const textFrame = scaleAndSkew(text.getRelativeTransform());
    return {
      bounds: withoutZeroSide(boundsToRect(pointsBounds(rectCorners(box, textFrame)))),
      matrix: matrixOf(invertMatrix(strokeFrame), toText, textFrame),
      canvases,
    };
  }
}
