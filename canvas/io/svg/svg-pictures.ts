import { createTaggedLogger } from '@/common/log';
import { createPauses } from '@/common/slices';
import type { CanvasContext } from '../../core/canvas-context';
import { BitmapDisplay } from '../../displays/bitmap/bitmap-display';
import { getMaskedImage, paintCutOut } from '../../displays/bitmap/bitmap-image';
import { whenRead } from '../../displays/bitmap/load-image';
import { assertTakesPixels, createCanvas, releaseCanvas } from '../../displays/bitmap/plain-canvas';
import type { OutlinedDisplay } from '../../displays/display-paths';
import { matrixIn } from '../../displays/transforms';
import type { FillRule } from '../../geometry/fill-rule';
import { matrixToArray } from '../../geometry/matrix';
import type { Size } from '../../geometry/types';
import { isComposed } from '../output-displays';
import { defsText, planSvg, type SvgGenerationOptions, type SvgPart, type SvgPlan } from './svg-generation';
import {
  renderSvgDocument,
  type SvgDocumentProps,
  type SvgElementRecord,
  serializeSvgNode,
} from './svg-writer';

const log = createTaggedLogger('[svg]');

/** The caller has to revoke the image's address. */
export async function loadSvgAsImage(svg: string | Blob): Promise<HTMLImageElement> {
  const blob = typeof svg === 'string' ? new Blob([svg], { type: 'image/svg+xml' }) : svg;
  const image = new Image();
  image.src = URL.createObjectURL(blob);
  try {
    await whenRead(image);
    return image;
  } catch (error) {
    URL.revokeObjectURL(image.src);
    log.error('An SVG could not be shown:', error);
    throw error;
  }
}

/** The SVG at its natural size. Parts beyond the limits are cut off. */
export async function svgTextToCanvas(
  svg: string,
  maxWidth: number,
  maxHeight: number,
  scale = 1,
): Promise<HTMLCanvasElement> {
  const image = await loadSvgAsImage(svg);
  const { canvas, context } = createCanvas({
    width: Math.min(maxWidth, image.naturalWidth * scale),
    height: Math.min(maxHeight, image.naturalHeight * scale),
  });
  context.drawImage(image, 0, 0);
  URL.revokeObjectURL(image.src);
  return canvas;
}

/** Rounded first, so that errors in the last digits don't add a pixel. */
const wholePixels = ({ width, height }: Size): Size => ({
  width: Math.ceil(Number(width.toFixed(3))),
  height: Math.ceil(Number(height.toFixed(3))),
});

/**
 * The document for a canvas. It shows a bit more than the frame instead of ending within a pixel: WebKit would cut off that
 * part of its size, and shrink the whole drawing to fit. Nothing is stretched, as this would shift thin lines.
 */
function wholePage({ props, frame }: SvgPlan, { width, height }: Size): SvgDocumentProps {
  const [x, y] = frame.viewBox;
  const viewBox = [x, y, width / frame.viewScale, height / frame.viewScale];
  return { ...props, contentWidth: width, contentHeight: height, unit: 'px', viewBox };
}

/** Painted in portions: the browser would be blocked for seconds by thousands of elements at a time. */
const MOST_ELEMENTS = 500;

interface Painted {
  data: HTMLCanvasElement;
}

/**
 * Painted by the browser's SVG engine, except for pictures. These are painted directly, as an SVG would contain them as
 * text.
 */
export async function generateSvgCanvas(
  context: CanvasContext,
  options: SvgGenerationOptions,
): Promise<Painted> {
  const plan = planSvg(context, options);
  const { canvas, context: painter } = createCanvas(wholePixels(plan.frame));
  const page = wholePage(plan, canvas);
  const pause = createPauses();
  const finishPart = () => {
    // Reading a pixel makes the browser paint now. Otherwise it would paint all parts together at the end.
    painter.getImageData(0, 0, 1, 1);
    return pause();
  };
  let pending: SvgElementRecord[] = [];
  const flush = async () => {
    if (pending.length === 0) return;
    const content = defsText(plan) + pending.map(serializeSvgNode).join('');
    pending = [];
    const image = await loadSvgAsImage(renderSvgDocument({ ...page, content }, plan.template));
    painter.drawImage(image, 0, 0);
    URL.revokeObjectURL(image.src);
    await finishPart();
  };
  for (const part of plan.parts) {
    for (const element of options.recurseDrawGroup ? ungrouped(part.element) : [part.element]) {
      const { display } = part;
      if (element.tag !== 'image' || !(display instanceof BitmapDisplay)) {
        if (pending.push(element) >= MOST_ELEMENTS) await flush();
        continue;
      }
      await flush();
      painter.save();
      showView(painter, plan);
      drawPicture(painter, display, context, plan);
      painter.restore();
      await finishPart();
    }
    // Definitions that were already used would slow down all later documents.
    if (pending.length === 0) plan.defsChildren.length = 0;
  }
  await flush();
  return { data: canvas };
}

/** The elements of a group, each with the group's transform. */
function ungrouped(element: SvgElementRecord): SvgElementRecord[] {
  const children = [element.children ?? []].flat();
  if (element.tag !== 'g' || children.some((child) => typeof child === 'string')) return [element];
  return (children as SvgElementRecord[]).flatMap((child) =>
    ungrouped(addSvgTransform(child, element.attrs?.transform as string | undefined, 'prepend')),
  );
}

export function addSvgTransform(
  element: SvgElementRecord,
  transform: string | undefined,
  mode: 'append' | 'prepend',
): SvgElementRecord {
  if (!transform) return element;
  const own = element.attrs?.transform;
  const steps = mode === 'prepend' ? [transform, own] : [own, transform];
  return { ...element, attrs: { ...element.attrs, transform: steps.filter(Boolean).join(' ') } };
}

function showView(painter: CanvasRenderingContext2D, { frame }: SvgPlan): void {
  const [x, y] = frame.viewBox;
  painter.scale(frame.viewScale, frame.viewScale);
  painter.translate(-x, -y);
}

function drawPicture(
  painter: CanvasRenderingContext2D,
  bitmap: BitmapDisplay,
  { view }: CanvasContext,
  { pictures }: SvgPlan,
): void {
  painter.transform(...matrixToArray(matrixIn(bitmap, view)));
  if (!bitmap.filterList.includes('dot')) {
    paintCutOut(painter, bitmap);
    return;
  }
  const { x, y, width, height } = bitmap.getMaskedLocalBounds();
  const dots = pictures?.imageOf(bitmap) ?? getMaskedImage(bitmap);
  assertTakesPixels(dots);
  painter.drawImage(dots, x, y, width, height);
  releaseCanvas(dots);
}

/** Painted without the SVG engine, with plain colours and lines of one pixel. This is quick and meant for small pictures. */
export async function generatePlainCanvas(
  context: CanvasContext,
  options: SvgGenerationOptions,
): Promise<Painted> {
  const plan = planSvg(context, options);
  const { canvas, context: painter } = createCanvas(wholePixels(plan.frame));
  showView(painter, plan);
  for (const part of plan.parts) {
    painter.save();
    if (part.display instanceof BitmapDisplay) drawPicture(painter, part.display, context, plan);
    else drawPlainly(painter, part, context, 1 / plan.frame.viewScale);
    painter.restore();
  }
  return { data: canvas };
}

function drawPlainly(
  painter: CanvasRenderingContext2D,
  { display, element }: SvgPart,
  { view }: CanvasContext,
  lineWidth: number,
): void {
  const paths = isComposed(display) ? display.getOutputElements() : [display];
  const painted = [element.children ?? []].flat().filter((child) => typeof child === 'object');
  const attributes = Object.assign({}, ...painted.map(({ attrs }) => attrs), element.attrs) as Record<
    string,
    unknown
  >;
  const { fill = 'none', stroke = 'none', 'fill-rule': rule = 'nonzero' } = attributes;
  for (const item of paths as OutlinedDisplay[]) {
    const path = new Path2D(item.toPathData().transform(matrixIn(item, view)).toString());
    if (fill !== 'none') {
      painter.fillStyle = String(fill);
      painter.fill(path, rule as FillRule);
    }
    if (stroke !== 'none') {
      painter.strokeStyle = String(stroke);
      painter.lineWidth = lineWidth;
      painter.stroke(path);
    }
  }
}
