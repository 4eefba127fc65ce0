import { createTaggedLogger } from '@/common/log';
import { FillRule } from '../../geometry/fill-rule';
import { matrixToArray, multiplyMatrices } from '../../geometry/matrix';
import { PathData } from '../../geometry/path-data';
import type { Matrix } from '../../geometry/types';
import { readUrlId } from './clean-svg';
import { type Area, combineAreas, uniteAreas } from './clip-areas';
import { readCssColor } from './css-colors';
import type { PictureMask } from './fade-picture';

const log = createTaggedLogger('[svg]');

/** Parts of a mask that are darker than this hide the element. */
const DARK = 0.1;
/** The elements that are painted in a mask. */
const PARTS = 'path, rect, circle, ellipse, line, polyline, polygon, text, image';

/** Functions that read the elements of a drawing. */
interface ElementReader {
  /** For a drawing inside of another one, this includes its view box. */
  matrixOf(element: SVGGraphicsElement, style: CSSStyleDeclaration): Matrix;
  /** The outline in the element's own coordinates. Undefined for groups. */
  outlineOf(element: SVGGraphicsElement, style: CSSStyleDeclaration): PathData | undefined;
}

interface Part extends Area {
  isHole: boolean;
}

/** Applies the clip paths and masks of a drawing. */
export class ClipReferences {
  /** The last area of each clip path. It may take a second to compute, and hundreds of elements may use it. */
  private readonly lastAreas = new Map<Element, { place: string; area: Area }>();

  constructor(
    private readonly content: SVGSVGElement,
    private readonly reader: ElementReader,
  ) {}

  /**
   * The area that the element's clip path and mask leave of `around`, which is the area left by the elements around it. A
   * clip path that can't be computed as an area hides nothing.
   */
  clipOf(
    element: SVGGraphicsElement,
    style: CSSStyleDeclaration,
    matrix: Matrix,
    around?: Area,
    known = new Set<Element>(),
  ): Area | undefined {
    // Masks that the canvas itself has written only put a stroke on one side of a shape. The import reads that from an
    // attribute.
    const mask = element.hasAttribute('data-stroke-alignment') ? 'none' : style.mask;
    return [style.clipPath, mask].reduce((left, reference) => {
      const id = readUrlId(reference);
      const target = id && this.content.querySelector(`:is(clipPath, mask)[id="${CSS.escape(id)}"]`);
      if (!(target instanceof SVGClipPathElement || target instanceof SVGMaskElement)) return left;
      // Each target is applied only once. In a malicious file each one could refer to the next one twice, which would take
      // forever.
      if (known.has(target)) return left;
      known.add(target);
      try {
        const own = this.areaOf(target, element, matrix);
        const both = left ? combineAreas(left, own, 'INTERSECT') : own;
        // A clip path may have a clip path itself, or even refer to itself.
        return this.clipOf(element, getComputedStyle(target), matrix, both, known);
      } catch (error) {
        log.warn('A clip path could not be applied:', error);
        return left;
      }
    }, around);
  }

  /** The opacity that a mask with a single, evenly grey part gives an element. Files converted from PDF use this. */
  opacityOf(style: CSSStyleDeclaration): number {
    const { mask, part } = this.singlePartOf(style) ?? {};
    // Pictures and letters aren't evenly grey.
    if (!(part instanceof SVGGeometryElement)) return 1;
    const isCovering = mask!.querySelector('[filter]') || getComputedStyle(mask!).maskType === 'alpha';
    const light = (isCovering ? opacityOf : brightnessOf)(getComputedStyle(part));
    return light < DARK ? 1 : light;
  }

  /** The element's mask, if it consists of a single picture. */
  pictureMasksOf(element: SVGGraphicsElement, style: CSSStyleDeclaration, matrix: Matrix): PictureMask[] {
    const { mask, part } = this.singlePartOf(style) ?? {};
    if (!(part instanceof SVGImageElement)) return [];
    const steps: Matrix[] = [];
    for (let at: Element = part; at !== mask; at = at.parentElement!) {
      steps.unshift(this.reader.matrixOf(at as SVGGraphicsElement, getComputedStyle(at)));
    }
    const around = contentMatrix(mask!.maskContentUnits, element, matrix);
    return [{ image: part, toDrawing: steps.reduce(multiplyMatrices, around) }];
  }

  private singlePartOf(style: CSSStyleDeclaration): { mask: SVGMaskElement; part: Element } | undefined {
    const id = readUrlId(style.mask);
    const mask = id && this.content.querySelector<SVGMaskElement>(`mask[id="${CSS.escape(id)}"]`);
    const [part, ...others] = mask ? mask.querySelectorAll(PARTS) : [];
    return mask && part && others.length === 0 ? { mask, part } : undefined;
  }

  private areaOf(
    target: SVGClipPathElement | SVGMaskElement,
    element: SVGGraphicsElement,
    matrix: Matrix,
  ): Area {
    const isMask = target instanceof SVGMaskElement;
    const units = isMask ? target.maskContentUnits : target.clipPathUnits;
    const lightOf = getComputedStyle(target).maskType === 'alpha' ? opacityOf : brightnessOf;
    const toDrawing = contentMatrix(units, element, matrix);
    const place = matrixToArray(toDrawing).join();
    const known = this.lastAreas.get(target);
    if (known?.place === place) return known.area;
    const area = joinParts(this.partsOf(target as never, toDrawing, isMask ? lightOf : undefined));
    this.lastAreas.set(target, { place, area });
    return area;
  }

  /** The parts of a clip path or mask. In a mask, dark parts are holes. */
  private partsOf(element: SVGGraphicsElement, around: Matrix, lightAround?: typeof opacityOf): Part[] {
    const { localName, children } = element;
    const style = getComputedStyle(element);
    // Files converted from PDF use a filter that turns every covered area white.
    const lightOf = lightAround && style.filter !== 'none' ? opacityOf : lightAround;
    if (style.display === 'none') return [];
    if (localName === 'text' || localName === 'image') throw new Error(`it has a ${localName}`);
    const matrix = multiplyMatrices(around, this.reader.matrixOf(element, style));
    const outline = this.reader.outlineOf(element, style);
    if (!outline) {
      return [...children].flatMap((child) => this.partsOf(child as SVGGraphicsElement, matrix, lightOf));
    }
    const isHole = lightOf !== undefined && lightOf(style) < DARK;
    if (isHole && style.stroke !== 'none') throw new Error('it has lines');
    const fillRule = (lightOf ? style.fillRule : style.clipRule) as FillRule;
    return [{ data: outline.transform(matrix), fillRule, isHole }];
  }
}

/** The matrix from a clip path's or mask's coordinates to the drawing's. */
function contentMatrix(
  { baseVal: units }: SVGAnimatedEnumeration,
  element: SVGGraphicsElement,
  matrix: Matrix,
): Matrix {
  if (units !== SVGUnitTypes.SVG_UNIT_TYPE_OBJECTBOUNDINGBOX) return matrix;
  const { x, y, width, height } = element.getBBox();
  return multiplyMatrices(matrix, { a: width, b: 0, c: 0, d: height, tx: x, ty: y });
}

/** A hole only affects parts that were painted before it. */
function joinParts(parts: readonly Part[]): Area {
  let whole: Area | undefined;
  for (let at = 0, end = 0; at < parts.length; at = end) {
    const { isHole } = parts[at]!;
    while (parts[end]?.isHole === isHole) end++;
    if (!whole && isHole) continue;
    const run = uniteAreas(parts.slice(at, end));
    whole = whole ? combineAreas(whole, run, isHole ? 'DIFFERENCE' : 'UNION') : run;
  }
  return whole ?? { data: new PathData(), fillRule: FillRule.NONZERO };
}

function opacityOf({ fill, fillOpacity }: CSSStyleDeclaration): number {
  if (fill === 'none') return 0;
  // A gradient counts as opaque, as it shows at least some of what lies below the mask.
  return (readCssColor(fill)?.alpha ?? 1) * Number.parseFloat(fillOpacity || '1');
}

function brightnessOf(style: CSSStyleDeclaration): number {
  const { color = 0xffffff } = readCssColor(style.fill) ?? {};
  return (opacityOf(style) * Math.max(color >> 16, (color >> 8) & 0xff, color & 0xff)) / 0xff;
}
