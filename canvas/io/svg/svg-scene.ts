/*
 * Turns an SVG drawing that is part of a page into a tree of canvas displays. build walks the
 * elements depth first in slices: each element works its transform, opacity, clip paths and masks
 * into the surroundings, and its children get the result. Shapes are cut to their clip area and
 * dashes before their style is resolved. Pictures go into the tree at once, but are placed, faded
 * and cropped by promises that build awaits at the end. So fitToParent and leavesOf give useful
 * results only after build.
 */
import { Container } from 'pixi.js';
import { createTaggedLogger } from '@/common/log';
import { BitmapDisplay } from '../../displays/bitmap/bitmap-display';
import { Display } from '../../displays/display';
import { calcObjsBounds } from '../../displays/display-bounds';
import { KGraphic } from '../../displays/k-graphic';
import { PathDisplay } from '../../displays/path-display';
import { parseSVGTextElement } from '../../displays/text/svg-text';
import { setTransformFromMatrix } from '../../displays/transforms';
import { FillRule } from '../../geometry/fill-rule';
import { applyMatrix, IDENTITY, invertMatrix, matrixOf, multiplyMatrices } from '../../geometry/matrix';
import type { PathData } from '../../geometry/path-data';
import { isNonEmptyRect } from '../../geometry/rects';
import type { Steps } from '../../geometry/steps';
import type { Matrix } from '../../geometry/types';
import { loadPathGeometryKit } from '../../kit/path-kit';
import { defaultDisplayStyle } from '../../vocab/defaults';
import { DisplayType, ViewType } from '../../vocab/display-types';
import { runInSlices } from '../slices';
import { type Area, clipOutline, combineAreas, hidesBox, rectArea } from './clip-areas';
import { ClipReferences } from './clip-references';
import { ELEMENT_KINDS } from './element-displays';
import { completeGeometry } from './element-geometry';
import {
  assignLayerColor,
  resolveSvgElementStyle,
  type StyleOptions,
  type SvgSurroundings,
} from './element-style';
import { fadePicture, type PictureMask } from './fade-picture';
import { drawNearOrigin } from './near-origin';
import { type PaintedArea, toMatrix } from './read-gradients';
import { dashesOf } from './stroke-dashes';
import { readTextStyle } from './svg-fonts';
import { documentMatrix, elementBox, imageMatrix, innerSvgMatrix } from './view-boxes';

const log = createTaggedLogger('[svg]');

export interface SvgSceneOptions extends StyleOptions {
  /** Assigns layers by the elements' colours. On by default. */
  parseColor?: boolean;
}

/**
 * What an element takes over from those around it. The opacity is a product, so 0.5 inside of 0.5
 * gives 0.25. The matrix leads from the element's coordinates to those of the drawing. Each
 * element gets a new record, so siblings don't affect each other.
 */
interface Surroundings extends SvgSurroundings {
  matrix: Matrix;
  /** The area that clip paths leave visible, in the drawing's coordinates. */
  clip?: Area;
  /** Pictures that are used as masks for other pictures. */
  masks: readonly PictureMask[];
}

/** The SVG constant for a picture that fills its element and is cut off there. */
const SLICE = 2;
/**
 * Tests raw CSS text, so text-transform matches too. Such a match only leads to cssMatrix, which
 * reads the computed style and otherwise uses the attribute.
 */
const CSS_TRANSFORM = /transform|translate|rotate|scale/;
const NO_BOX = { x: 0, y: 0, width: 0, height: 0 };

/** Makes the displays of a drawing, which has to be part of a page. They form the same tree as its elements. */
export class SVGScene {
  /**
   * Empty until build replaces it. It stays empty if the whole drawing has display: none.
   */
  root = new Container();
  private readonly pictures: Promise<void>[] = [];
  private readonly hasCssTransforms: boolean;
  private readonly clips: ClipReferences;

  constructor(
    readonly content: SVGSVGElement,
    readonly loaderData: SvgSceneOptions = {},
  ) {
    const sheets = [...content.querySelectorAll('style')];
    // The callbacks depend on hasCssTransforms, which is set below, so their results count only
    // once the constructor is done.
    this.clips = new ClipReferences(content, {
      matrixOf: (...args) => this.matrixOf(...args),
      outlineOf: (...args) => this.outlineOf(...args),
    });
    this.hasCssTransforms = sheets.some(({ textContent }) => CSS_TRANSFORM.test(textContent));
  }

  /** Resolves when the drawing's pictures are loaded. Those that can't be read are removed. */
  async build(): Promise<void> {
    // querySelector looks only at descendants, so svg stands for a drawing inside of this one. The
    // kit is loaded before the walk, as the walk's steps are synchronous and can't wait for it.
    if (this.content.querySelector('clipPath, mask, svg, [preserveAspectRatio*=slice]'))
      await loadPathGeometryKit();
    const around = { opacity: 1, parentScale: 1, scale: 1, matrix: IDENTITY, masks: [] };
    this.root = (await runInSlices(this.populateSceneRecursive(this.content, around))) ?? this.root;
    await Promise.all(this.pictures);
  }

  /** Moves the drawing to the origin. Invisible frames, which many icons have, are ignored. */
  fitToParent(): void {
    // With displays that start at (12, 5) and the root at (2, 0), the root moves to (-10, -5). If
    // the bounds aren't finite, it stays where it is.
    const { minX, minY } = calcObjsBounds(leavesOf(this.root).filter((display) => display.isVaild()));
    const { x, y } = this.root;
    if (Number.isFinite(minX) && Number.isFinite(minY)) this.root.position.set(x - minX, y - minY);
  }

  /**
   * Yields once per element, so that the work can be divided into slices. Returning undefined
   * drops the element with everything inside of it, as for display: none or a tag without an entry
   * in ELEMENT_KINDS.
   */
  private *populateSceneRecursive(
    element: SVGGraphicsElement,
    around: Surroundings,
  ): Steps<Container | undefined> {
    yield;
    const style = getComputedStyle(element);
    if (style.display === 'none') return undefined;
    const created = this.createNode(element, style);
    if (!created) return undefined;
    const matrix = this.matrixOf(element, style);
    const whole = multiplyMatrices(around.matrix, matrix);
    // The scale is the square root of the area factor: enlarging by 2 across and 8 down has the
    // determinant 16 and so the scale 4. Without the absolute value, mirrored elements would give
    // NaN.
    const own: Surroundings = {
      opacity: around.opacity * Number.parseFloat(style.opacity || '1') * this.clips.opacityOf(style),
      parentScale: around.scale,
      scale: Math.sqrt(Math.abs(whole.a * whole.d - whole.b * whole.c)),
      matrix: whole,
      clip: this.clips.clipOf(element, style, whole, this.frameAround(element, style, around)),
      masks: [...around.masks, ...this.clips.pictureMasksOf(element, style, whole)],
    };
    const node = this.embedIntoNode(created, element, style, own);
    if (!node) return undefined;
    // A picture's size is known only after loading, so placePicture sets its transform later. For
    // other nodes, comparing by reference works because attributeMatrix returns the IDENTITY
    // object itself if there is nothing to apply.
    if (node instanceof BitmapDisplay) this.placePicture(node, element as SVGImageElement, matrix, own);
    else if (matrix !== IDENTITY) {
      // The node may already have a position from its geometry. That one applies first and the
      // element's transform around it; setting the matrix alone would lose it.
      node.updateLocalTransform();
      setTransformFromMatrix(node, multiplyMatrices(matrix, node.localTransform));
    }
    // The walk ends here for texts too, since addTexts has already read what is inside of them.
    if (node instanceof Display || element.localName === 'text') return node;
    for (const child of element.children) {
      const display = yield* this.populateSceneRecursive(child as SVGGraphicsElement, own);
      if (display) this.addTo(node, display);
    }
    return node;
  }

  private createNode(element: Element, style: CSSStyleDeclaration): Container | undefined {
    const elementKind = ELEMENT_KINDS[element.localName];
    completeGeometry(element, style);
    const node = elementKind?.create(element as never, style);
    // A hidden group may contain visible elements.
    return node instanceof Display && style.visibility === 'hidden' ? undefined : node;
  }

  /**
   * Takes over the element's geometry. Returns the display, or another one for its visible part, or undefined if nothing is
   * visible.
   */
  private embedIntoNode(
    created: Container,
    element: SVGGraphicsElement,
    style: CSSStyleDeclaration,
    around: Surroundings,
  ): Container | undefined {
    // Has to come before the next line, which returns containers that aren't displays without any
    // further step.
    if (element instanceof SVGTextElement) this.addTexts(created, element, around);
    if (!(created instanceof Display)) return created;
    prepareLook(created);
    ELEMENT_KINDS[element.localName]!.embed?.(created as never, element as never, style);
    // Undefined keeps the created display, null means that nothing is visible, and a path takes
    // the display's place.
    const part = this.partOf(created, element, style, around);
    if (part === null) return void created.destroy();
    const node = part ?? created;
    if (node instanceof PathDisplay) drawNearOrigin(node, around.scale);
    // Leads from the display's coordinates to the element's. Read after drawNearOrigin, so that it
    // includes any change of the transform made there.
    const toElement = localMatrix(node);
    // A function, so that the bounds are measured only when the style code asks for them. The size
    // is multiplied by a and d alone, which presumes that the display's own transform has no
    // rotation or skew: a width of 10 with a = 2 gives 20.
    const area = (): PaintedArea => {
      const displayBox = node.getLocalBounds().rectangle;
      const { x, y } = applyMatrix(toElement, displayBox);
      const width = displayBox.width * toElement.a;
      const height = displayBox.height * toElement.d;
      // Gradients refer to the whole element even if only a part is left. When a square of 100 is
      // cut to its left half, elementBox stays 100 wide while displayBox covers 50, so a gradient
      // isn't squeezed into the half.
      const elementBox = part ? element.getBBox() : { x, y, width, height };
      return { elementBox, toDisplay: invertMatrix(toElement), displayBox };
    };
    assignLayerColor(node, style, around, this.loaderData.parseColor);
    resolveSvgElementStyle(node, element, style, around, area, this.loaderData);
    // The replaced display was never added to the tree, so nothing else would destroy it.
    if (part) created.destroy();
    return node;
  }

  /** The dashes of a line, or the part of an outline that clip paths leave visible. Null if nothing is left. */
  private partOf(
    display: Display,
    element: Element,
    style: CSSStyleDeclaration,
    { clip, matrix, ...around }: Surroundings,
  ): PathDisplay | null | undefined {
    if (!(display instanceof KGraphic) || (!clip && style.strokeDasharray === 'none')) return undefined;
    const whole = outlineIn(display);
    const scale = around.scale * (this.loaderData.scale ?? 1);
    // Dashes of a non-scaling stroke are measured outside of the element's transform. At scale 4
    // the factor is 0.25: a dash of 8 becomes 2 in the element and is shown as 8 again.
    const dashScale = style.vectorEffect === 'non-scaling-stroke' ? 1 / around.scale : 1;
    const dashes = dashesOf(whole.data, element, style, { scale, dashScale });
    const drawn = dashes ? { ...whole, data: dashes } : whole;
    const isFilled = style.fill !== 'none';
    // Cuts the dashes if there are some, and not the line they come from, so that gaps stay gaps.
    const left = clip && clipOutline(drawn, { clip, toDrawing: matrix, isFilled });
    const { data, fillRule } = left ?? drawn;
    // Without a cut or dashes, the original display stays and keeps its type instead of becoming a
    // path.
    if (!left && !dashes) return undefined;
    if (data.commands.length === 0) return null;
    // The data is already in the element's coordinates, as outlineIn applied the display's own
    // matrix. So the part needs no position from the display it replaces.
    const part = new PathDisplay();
    prepareLook(part);
    part.parsePath(data.toString(), { fillRule });
    return part;
  }

  /**
   * Makes a display just to read its outline, and destroys it again. The result is undefined for
   * hidden shapes and for whatever isn't a KGraphic.
   */
  private outlineOf(element: SVGGraphicsElement, style: CSSStyleDeclaration): PathData | undefined {
    const display = this.createNode(element, style);
    if (!(display instanceof KGraphic)) return undefined;
    prepareLook(display);
    ELEMENT_KINDS[element.localName]!.embed?.(display as never, element as never, style);
    const { data } = outlineIn(display);
    display.destroy();
    return data;
  }

  private addTexts(node: Container, element: SVGTextElement, around: Surroundings): void {
    // A text that is only partly hidden is imported as a whole, so that it can still be edited.
    if (around.clip && hidesBox(around.clip, element.getBBox(), around.matrix)) return;
    parseSVGTextElement(element, node, {
      readStyle: readTextStyle,
      // The style is that of the owner, which can be an element inside of the text, but gradients
      // span the box of the whole text element.
      finish: (text, owner) => {
        const style = getComputedStyle(owner);
        const area = (): PaintedArea => ({
          elementBox: element.getBBox(),
          toDisplay: invertMatrix(localMatrix(text)),
          displayBox: text.getLocalBounds().rectangle,
        });
        assignLayerColor(text, style, around, this.loaderData.parseColor);
        resolveSvgElementStyle(text, owner, style, around, area, this.loaderData);
        // createNode only drops hidden nodes that are displays themselves. The texts already exist
        // here, so they are marked instead.
        if (style.visibility === 'hidden' || style.display === 'none') text.isValid = false;
      },
    });
  }

  private placePicture(
    display: BitmapDisplay,
    element: SVGImageElement,
    matrix: Matrix,
    { clip, masks, matrix: whole, opacity }: Surroundings,
  ): void {
    // The display is already in the tree when the code after the first await runs, so destroying
    // it also takes it out of its parent.
    const place = async () => {
      await display.ready;
      const { width, height } = display.getLocalBounds();
      // The size is tested by a negated comparison, so that NaN counts as empty as well.
      if (display.isPictureMissing || opacity === 0 || !(width > 0 && height > 0)) return display.destroy();
      const toElement = imageMatrix(element, { width, height });
      // toElement leads from the picture's pixels to the element, toDrawing on to the whole
      // drawing, where clip areas are defined.
      const toDrawing = multiplyMatrices(whole, toElement);
      if (opacity < 1 || masks.length > 0) await fadePicture(display, { opacity, masks, toDrawing });
      // Uses the element's matrix and not the whole one, because the containers above carry their
      // own transforms.
      setTransformFromMatrix(display, multiplyMatrices(matrix, toElement));
      const seen =
        element.preserveAspectRatio.baseVal.meetOrSlice === SLICE ? frameOf(element, whole, clip) : clip;
      // In the picture's own pixels, so that the path that is left can be used directly as the
      // display's mask.
      const outline = rectArea({ x: 0, y: 0, width, height });
      const left = seen && clipOutline(outline, { clip: seen, toDrawing, isFilled: true });
      if (!left) return;
      const { data, fillRule } = left;
      if (data.commands.length === 0) display.destroy();
      else display.importMaskJSON({ type: DisplayType.PATH, dPath: data.toString(), fillRule });
    };
    this.pictures.push(place());
  }

  /**
   * The child is either added or destroyed. Groups aren't measured, and neither are pictures,
   * which may still be loading.
   */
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

  /** A drawing inside of another one is clipped to its frame. */
  private frameAround(
    element: SVGGraphicsElement,
    style: CSSStyleDeclaration,
    { matrix, clip }: Surroundings,
  ): Area | undefined {
    const isFramed =
      element instanceof SVGSVGElement && element !== this.content && style.overflow !== 'visible';
    // The frame's position and size are given outside of its view box. matrixOf would include the
    // view box and so misplace the frame.
    return isFramed
      ? frameOf(element, multiplyMatrices(matrix, this.transformOf(element, style)), clip)
      : clip;
  }

  /** The element's own transform. For a drawing inside of another one, this includes its view box. */
  private matrixOf(element: SVGGraphicsElement, style: CSSStyleDeclaration): Matrix {
    const isInner = element instanceof SVGSVGElement && element !== this.content;
    const own = this.transformOf(element, style);
    return isInner ? multiplyMatrices(own, innerSvgMatrix(element)) : own;
  }

  /** The transform of the whole drawing includes its size in millimetres. */
  private transformOf(element: SVGGraphicsElement, style: CSSStyleDeclaration): Matrix {
    const own = this.ownTransformOf(element, style);
    return element === this.content ? multiplyMatrices(own, documentMatrix(this.content)) : own;
  }

  private ownTransformOf(element: SVGGraphicsElement, style: CSSStyleDeclaration): Matrix {
    // The transform-origin attribute counts as CSS here, because the element's transform list
    // doesn't contain it.
    const isCss =
      CSS_TRANSFORM.test(element.getAttribute('style') ?? '') || element.hasAttribute('transform-origin');
    return this.hasCssTransforms || isCss ? cssMatrix(element, style) : attributeMatrix(element);
  }
}

/** Nothing is drawn yet: the canvas decides how when the display is added. */
function prepareLook(display: Display): void {
  display.config = { ...display.config, viewType: ViewType.PRINT };
  // Fill and stroke are copied, as a change to one display's style would otherwise reach the
  // shared defaults.
  display.displayStyle = {
    fill: { ...defaultDisplayStyle.fill },
    stroke: { ...defaultDisplayStyle.stroke, visible: false },
  };
}

/** A picture that fills its element is cut off at the element's edges. */
function frameOf(element: SVGImageElement | SVGSVGElement, matrix: Matrix, clip?: Area): Area {
  const { data, fillRule } = rectArea(elementBox(element));
  // Moved into the drawing's coordinates first, since the clip area it is intersected with is
  // given in these.
  const frame = { data: data.transform(matrix), fillRule };
  return clip ? combineAreas(clip, frame, 'INTERSECT') : frame;
}

/** The display's outline in the coordinates of its element. */
const outlineIn = (display: KGraphic & { fillRule?: FillRule }): Area => ({
  data: display.toPathData().transform(localMatrix(display)),
  fillRule: display.fillRule ?? FillRule.NONZERO,
});

/**
 * Returns a copy, because PixiJS updates localTransform in place.
 */
function localMatrix(display: Container): Matrix {
  display.updateLocalTransform();
  const { a, b, c, d, tx, ty } = display.localTransform;
  return { a, b, c, d, tx, ty };
}

function attributeMatrix(element: SVGGraphicsElement): Matrix {
  if (!element.hasAttribute('transform')) return IDENTITY;
  // consolidate merges the list into a single transform, and gives null if the list is empty.
  const matrix = element.transform.baseVal.consolidate()?.matrix;
  return matrix ? toMatrix(matrix) : IDENTITY;
}

function cssMatrix(element: SVGGraphicsElement, style: CSSStyleDeclaration): Matrix {
  // CSS applies these three properties in this order, outside of transform, which is therefore
  // added last. Their values are separated by spaces but functions take commas: 10px 20px becomes
  // translate(10px,20px).
  const steps = (['translate', 'rotate', 'scale'] as const).flatMap((name) =>
    (style[name] || 'none') === 'none' ? [] : `${name}(${style[name].replaceAll(' ', ',')})`,
  );
  if (style.transform !== 'none') steps.push(style.transform);
  // WebKit's computed style lacks the transform of an attribute.
  const given = steps.length === 0 ? attributeMatrix(element) : undefined;
  if (given === IDENTITY) return given;
  try {
    const matrix = given ?? toMatrix(new DOMMatrix(steps.join(' ')));
    // A computed origin of 50px 60px 0px gives x = 50 and y = 60; the depth is ignored.
    const [x = 0, y = 0] = style.transformOrigin.split(' ').map(Number.parseFloat);
    const box = style.transformBox === 'fill-box' ? element.getBBox() : NO_BOX;
    const origin = { ...IDENTITY, tx: x + box.x, ty: y + box.y };
    // Moves the origin to zero, transforms, and moves back: scaling by 2 around x = 50 leaves 50
    // in place and takes 60 to 70.
    return matrixOf(invertMatrix(origin), matrix, origin);
  } catch (error) {
    // DOMMatrix throws for values that it can't resolve without an element, such as percentages.
    // Only the attribute is used then.
    log.warn('create DOMMatrix failed', error);
    return attributeMatrix(element);
  }
}

/** The displays that become part of the design. */
export function leavesOf(node: Container): Display[] {
  // Doesn't look inside of a display, so nested ones aren't listed. The order is that of the tree.
  return node.children.flatMap((child) => (child instanceof Display ? [child] : leavesOf(child)));
}
