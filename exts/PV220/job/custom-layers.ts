import { loadStoredImage } from '@/canvas/displays/bitmap/load-image';
import { releaseCanvas } from '@/canvas/displays/bitmap/plain-canvas';
import { applyRgbaTo255Filter, drawOver, flipCanvas, multiplyAlphaByMask, stretchTo } from './print-images';
import type { CustomInkLayer } from './print-settings';
import type { LayerImages } from './slice-param';

interface CustomLayers {
  layers: readonly CustomInkLayer[];
  colorImg: HTMLCanvasElement;
  flipEach: string;
  /** The size of the element, in mm. */
  size: { width: number; height: number };
  toPng(picture: HTMLCanvasElement): Promise<Blob>;
  write(name: string, content: Blob | string): Promise<unknown>;
}

/**
 * Writes a picture for each layer that the user has defined: the part of the element that the layer's mask lets through. All
 * layers but colour lie on white.
 */
export async function geneCustomLayeredImgs({
  layers,
  colorImg,
  flipEach,
  size,
  toPng,
  write,
}: CustomLayers): Promise<LayerImages[]> {
  const files: LayerImages[] = [];
  let onWhite: HTMLCanvasElement | undefined;
  for (const [at, { inkType, mask }] of layers.entries()) {
    const soft = stretchTo(await loadStoredImage(mask), colorImg);
    const hard = applyRgbaTo255Filter(soft);
    // Released one by one, as all layers of a large element take more memory than a phone has for canvases.
    releaseCanvas(soft);
    const placed = flipEach ? flipCanvas(hard, flipEach) : hard;
    if (inkType !== 'C') onWhite ??= drawOver(colorImg, 'white');
    const picture = multiplyAlphaByMask(inkType === 'C' ? colorImg : onWhite!, placed);
    const [img, maskName] = [`inkLayer_${at}_img.png`, `inkLayer_${at}_mask.png`];
    await write(img, await toPng(picture));
    await write(maskName, await toPng(placed));
    for (const done of [placed, picture]) releaseCanvas(done);
    await write(`inkLayer_${at}_svgPath.svg`, outlineOf(size));
    files.push({ img, mask: maskName });
  }
  if (onWhite) releaseCanvas(onWhite);
  return files;
}

/** The outline of an element's box, along which the element is cut. */
const outlineOf = ({ width, height }: { width: number; height: number }) =>
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${width} ${height}">` +
  `<path d="M0 0H${width}V${height}H0Z" fill="none" stroke="black" stroke-width="1" ` +
  'vector-effect="non-scaling-stroke"/></svg>';
