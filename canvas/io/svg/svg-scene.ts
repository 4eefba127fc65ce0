import { Container } from 'pixi.js';
import { createTaggedLogger } from '@/common/log';
import { BitmapDisplay } from '../../displays/bitmap/bitmap-display';
import { Display } from '../../displays/display';
import { calcObjsBounds } from '../../displays/display-bounds';
import { parseSVGTextElement } from '../../displays/text/svg-text';
import { setTransformFromMatrix } from '../../displays/transforms';
import { applyMatrix, IDENTITY, invertMatrix, matrixOf, multiplyMatrices } from '../../geometry/matrix';
import { isNonEmptyRect } from '../../geometry/rects';
import type { Steps } from '../../geometry/steps';
import type { Matrix } from '../../geometry/types';
import { defaultDisplayStyle } from '../../vocab/defaults';
import { ViewType } from '../../vocab/display-types';
import { runInSlices } from '../slices';
import { ELEMENT_KINDS } from './element-displays';
import {
  assignLayerColor,
  resolveSvgElementStyle,
  type StyleOptions,
  type SvgSurroundings,
} from './element-style';
import { type PaintedArea, toMatrix } from './read-gradients';
import { readTextStyle } from './svg-fonts';
import { documentMatrix, imageMatrix, innerSvgMatrix } from './view-boxes';

const log = createTaggedLogger('[svg]');

export interface SvgSceneOptions extends StyleOptions {
  /** Layers by the colours of the elements, unless false. */
  parseColor?: boolean;
}

interface Surroundings extends SvgSurroundings {
  matrix: Matrix;
}

const NO_BOX = { x: 0, y: 0, width: 0, height: 0 };

/** The displays of a drawing that lies in a page, as a tree like that of its elements. */
export class SVGScene {
  root = new Container();
  private readonly pictures: Promise<void>[] = [];
  private readonly hasCssTransforms: boolean;

  constructor(
    readonly content: SVGSVGElement,
    readonly loaderData: SvgSceneOptions = {},
  ) {
    const sheets = [...content.querySelectorAll('style')];
    this.hasCssTransforms = sheets.some(({ textContent }) =>
      /transform|translate|rotate|scale/.test(textContent),
    );
  }

  /** Done when its pictures are there; those that can't be read are gone. */
  async build(): Promise<void> {
    const around = { opacity: 1, parentScale: 1, scale: 1, matrix: IDENTITY };
    this.root = (await runInSlices(this.populateSceneRecursive(this.content, around))) ?? this.root;
    await Promise.all(this.pictures);
  }

  /** Moves the drawing to the origin. Frames that show nothing, as icons have, don't count. */
  fitToParent(): void {
    const { minX, minY } = calcObjsBounds(leavesOf(this.root).filter((display) => display.isVaild()));
    const { x, y } = this.root;
    if (Number.isFinite(minX) && Number.isFinite(minY)) this.root.position.set(x - minX, y - minY);
  }

  private *populateSceneRecursive(
    element: SVGGraphicsElement,
    around: Surroundings,
  ): Steps<Container | undefined> {
    yield;
    const style = getComputedStyle(element);
    if (style.display === 'none') return undefined;
    const node = this.createNode(element, style);
    if (!node) return undefined;
    const matrix = this.matrixOf(element, style);
    const whole = multiplyMatrices(around.matrix, matrix);
    const own: Surroundings = {
      opacity: around.opacity * Number.parseFloat(style.opacity || '1'),
      parentScale: around.scale,
      scale: Math.sqrt(Math.abs(whole.a * whole.d - whole.b * whole.c)),
      matrix: whole,
    };
    this.embedIntoNode(node, element, style, own);
    if (node instanceof BitmapDisplay) this.placePicture(node, element as SVGImageElement, matrix);
    else if (matrix !== IDENTITY) {
      node.updateLocalTransform();
      setTransformFromMatrix(node, multiplyMatrices(matrix, node.localTransform));
    }
    if (node instanceof Display || element.localName === 'text') return node;
    for (const child of element.children) {
      const display = yield* this.populateSceneRecursive(child as SVGGraphicsElement, own);
      if (display) this.addTo(node, display);
    }
    return node;
  }

  private createNode(element: Element, style: CSSStyleDeclaration): Container | undefined {
    const elementKind = ELEMENT_KINDS[element.localName];
    const node = elementKind?.create(element as never, style);
    // Hidden groups may hold what is shown.
    return node instanceof Display && style.visibility === 'hidden' ? undefined : node;
  }

  private embedIntoNode(
    node: Container,
    element: SVGGraphicsElement,
    style: CSSStyleDeclaration,
    around: Surroundings,
  ): void {
    if (element instanceof SVGTextElement) this.addTexts(node, element, around);
    if (!(node instanceof Display)) return;
    // Nothing is drawn before the display is on a canvas, which says how.
    node.config = { ...node.config, viewType: ViewType.PRINT };
    node.displayStyle = {
      fill: { ...defaultDisplayStyle.fill },
      stroke: { ...defaultDisplayStyle.stroke, visible: false },
    };
    ELEMENT_KINDS[element.localName]!.embed?.(node as never, element as never, style);
    const toElement = localMatrix(node);
    const area = (): PaintedArea => {
      const displayBox = node.getLocalBounds().rectangle;
      const { x, y } = applyMatrix(toElement, displayBox);
      const width = displayBox.width * toElement.a;
      const height = displayBox.height * toElement.d;
      return { elementBox: { x, y, width, height }, toDisplay: invertMatrix(toElement), displayBox };
    };
    assignLayerColor(node, style, this.loaderData.parseColor);
    resolveSvgElementStyle(node, element, style, around, area, this.loaderData);
  }

  private addTexts(node: Container, element: SVGTextElement, around: Surroundings): void {
    parseSVGTextElement(element, node, {
      readStyle: readTextStyle,
      finish: (text, owner) => {
        const style = getComputedStyle(owner);
        const area = (): PaintedArea => ({
          elementBox: element.getBBox(),
          toDisplay: invertMatrix(localMatrix(text)),
          displayBox: text.getLocalBounds().rectangle,
        });
        assignLayerColor(text, style, this.loaderData.parseColor);
        resolveSvgElementStyle(text, owner, style, around, area, this.loaderData);
        if (style.visibility === 'hidden' || style.display === 'none') text.isValid = false;
      },
    });
  }

  private placePicture(display: BitmapDisplay, element: SVGImageElement, matrix: Matrix): void {
    const place = async () => {
      await display.ready;
      const { width, height } = display.getLocalBounds();
      if (display.isPictureMissing || !(width > 0 && height > 0)) display.destroy();
      else setTransformFromMatrix(display, multiplyMatrices(matrix, imageMatrix(element, { width, height })));
    };
    this.pictures.push(place());
  }

  private addTo(parent: Container, child: Container): void {
    const box =
      child instanceof Display && !(child instanceof BitmapDisplay) ? child.getLocalBounds() : undefined;
    if (box && !isNonEmptyRect(box.rectangle ?? NO_BOX)) {
      log.error('[ SVG Parse ] ignore node with a not valid bounds rect');
      child.destroy({ children: true });
    } else {
      parent.addChild(child);
    }
  }

  /** What the element's own transform does; a drawing inside of another one also has a view of its own. */
  private matrixOf(element: SVGGraphicsElement, style: CSSStyleDeclaration): Matrix {
    const isInner = element instanceof SVGSVGElement && element !== this.content;
    const own = this.transformOf(element, style);
    return isInner ? multiplyMatrices(own, innerSvgMatrix(element)) : own;
  }

  private transformOf(element: SVGGraphicsElement, style: CSSStyleDeclaration): Matrix {
    if (element === this.content) return documentMatrix(this.content);
    if (this.hasCssTransforms || element.getAttribute('style')?.includes('transform')) {
      const found = cssMatrix(element, style);
      if (found) return found;
    }
    if (!element.hasAttribute('transform')) return IDENTITY;
    const matrix = element.transform.baseVal.consolidate()?.matrix;
    return matrix ? toMatrix(matrix) : IDENTITY;
  }
}

function localMatrix(display: Container): Matrix {
  display.updateLocalTransform();
  const { a, b, c, d, tx, ty } = display.localTransform;
  return { a, b, c, d, tx, ty };
}

function cssMatrix(element: SVGGraphicsElement, style: CSSStyleDeclaration): Matrix | undefined {
  if (style.transform === 'none') return undefined;
  try {
    const matrix = toMatrix(new DOMMatrix(style.transform));
    const [x = 0, y = 0] = style.transformOrigin.split(' ').map(Number.parseFloat);
    const box = style.transformBox === 'fill-box' ? element.getBBox() : NO_BOX;
    const origin = { ...IDENTITY, tx: x + box.x, ty: y + box.y };
    return matrixOf(invertMatrix(origin), matrix, origin);
  } catch (error) {
    log.warn('create DOMMatrix failed', error);
    return undefined;
  }
}

/** The displays that a design would hold. */
export function leavesOf(node: Container): Display[] {
  return node.children.flatMap((child) => (child instanceof Display ? [child] : leavesOf(child)));
}
