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

/** What is painted darker in a mask hides. */
const DARK = 0.1;
/** What paints in a mask. */
const PARTS = 'path, rect, circle, ellipse, line, polyline, polygon, text, image';

/** How the elements of a drawing are read. */
interface ElementReader {
  transformOf(element: SVGGraphicsElement, style: CSSStyleDeclaration): Matrix;
  /** In the element's own coordinates; nothing for groups. */
  outlineOf(element: SVGGraphicsElement, style: CSSStyleDeclaration): PathData | undefined;
}

interface Part extends Area {
  isHole: boolean;
}

/** What the clip paths and masks of a drawing leave of its elements. */
export class ClipReferences {
  /** Hundreds of elements may share one that takes a second to compute. */
  private readonly lastAreas = new Map<Element, { place: string; area: Area }>();

  constructor(
    private readonly content: SVGSVGElement,
    private readonly reader: ElementReader,
  ) {}

  /** What those of the element leave of what is left by those around it. One that is no plain area hides nothing. */
  clipOf(
    element: SVGGraphicsElement,
    style: CSSStyleDeclaration,
    matrix: Matrix,
    around?: Area,
    known = new Set<Element>(),
  ): Area | undefined {
    // The canvas's own masks put strokes on one side of a shape, which it reads from elsewhere.
    const mask = element.hasAttribute('data-stroke-alignment') ? 'none' : style.mask;
    return [style.clipPath, mask].reduce((left, reference) => {
      const id = readUrlId(reference);
      const target = id && this.content.querySelector(`:is(clipPath, mask)[id="${CSS.escape(id)}"]`);
      if (!(target instanceof SVGClipPathElement || target instanceof SVGMaskElement)) return left;
      // Once is enough: where each names the next one twice, a few lines would take for ever.
      if (known.has(target)) return left;
      known.add(target);
      try {
        const own = this.areaOf(target, element, matrix);
        const both = left ? combineAreas(left, own, 'INTERSECT') : own;
        // It may have one itself, or even be its own.
        return this.clipOf(element, getComputedStyle(target), matrix, both, known);
      } catch (error) {
        log.warn('A clip path could not be applied:', error);
        return left;
      }
    }, around);
  }

  /** A mask of one even grey, as converters of PDF files write them, makes an element transparent. */
  opacityOf(style: CSSStyleDeclaration): number {
    const { mask, part } = this.singlePartOf(style) ?? {};
    // Pictures and letters have no even grey.
    if (!(part instanceof SVGGeometryElement)) return 1;
    const isCovering = mask!.querySelector('[filter]') || getComputedStyle(mask!).maskType === 'alpha';
    const light = (isCovering ? opacityOf : brightnessOf)(getComputedStyle(part));
    return light < DARK ? 1 : light;
  }

  /** The element's mask if that is a single picture. */
  pictureMasksOf(element: SVGGraphicsElement, style: CSSStyleDeclaration, matrix: Matrix): PictureMask[] {
    const { mask, part } = this.singlePartOf(style) ?? {};
    if (!(part instanceof SVGImageElement)) return [];
    const steps: Matrix[] = [];
    for (let at: Element = part; at !== mask; at = at.parentElement!) {
      steps.unshift(this.reader.transformOf(at as SVGGraphicsElement, getComputedStyle(at)));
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

  /** In a mask, the light of its parts decides. */
  private partsOf(element: SVGGraphicsElement, around: Matrix, lightAround?: typeof opacityOf): Part[] {
    const { localName, children } = element;
    const style = getComputedStyle(element);
    // Converters of PDF files have a filter make white of all that covers.
    const lightOf = lightAround && style.filter !== 'none' ? opacityOf : lightAround;
    if (style.display === 'none') return [];
    if (localName === 'text' || localName === 'image') throw new Error(`it has a ${localName}`);
    const matrix = multiplyMatrices(around, this.reader.transformOf(element, style));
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

/** From a clip path or mask to the drawing. */
function contentMatrix(
  { baseVal: units }: SVGAnimatedEnumeration,
  element: SVGGraphicsElement,
  matrix: Matrix,
): Matrix {
  if (units !== SVGUnitTypes.SVG_UNIT_TYPE_OBJECTBOUNDINGBOX) return matrix;
  const { x, y, width, height } = element.getBBox();
  return multiplyMatrices(matrix, { a: width, b: 0, c: 0, d: height, tx: x, ty: y });
}

/** Holes count for what was painted before them. */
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
  // A gradient shows some of what lies below.
  return (readCssColor(fill)?.alpha ?? 1) * Number.parseFloat(fillOpacity || '1');
}

function brightnessOf(style: CSSStyleDeclaration): number {
  const { color = 0xffffff } = readCssColor(style.fill) ?? {};
  return (opacityOf(style) * Math.max(color >> 16, (color >> 8) & 0xff, color & 0xff)) / 0xff;
}
