import { fittedSize } from '@/canvas/displays/bitmap/canvas-fit';
import { releaseCanvas } from '@/canvas/displays/bitmap/plain-canvas';
import { canvasToBlob } from '../scan/canvas-to-blob';
import { actualMargin, plateFrames } from '../scan/picture-margin';
import type { UvPrinter } from '../uv-printer';
import type { BoardScanMode } from './capture-checks';
import { CAPTURE_BACKGROUND_CODE, CaptureFailure } from './capture-codes';

const JPEG = 'image/jpeg';

async function redraw(part: ImageBitmap, isTurned = false): Promise<Blob> {
  const canvas = document.createElement('canvas');
  // A scan of the large plate has more pixels than the canvas of an iPhone.
  const { width, height } = fittedSize(part);
  Object.assign(canvas, { width, height });
  const context = canvas.getContext('2d')!;
  if (isTurned) context.setTransform(-1, 0, 0, -1, width, height);
  context.drawImage(part, 0, 0, width, height);
  part.close();
  const picture = await canvasToBlob(canvas, JPEG);
  releaseCanvas(canvas);
  return picture;
}

/** The plate for textiles lies in the printer the other way round, so its picture is turned. */
export async function rotateForDtg(ext: UvPrinter, picture: Blob): Promise<Blob> {
  try {
    return await redraw(await createImageBitmap(picture), true);
  } catch (error) {
    // With a picture that isn't turned, the design would be printed at the other end of the garment.
    ext.logError('[pv220][capture] DTG rotate failed', error);
    throw new CaptureFailure(CAPTURE_BACKGROUND_CODE.cisScanFailed);
  }
}

/** Cuts off what the picture shows around the plate. */
async function cropToPlate(picture: Blob, scanMode: BoardScanMode): Promise<Blob> {
  const frame = plateFrames[scanMode];
  const whole = await createImageBitmap(picture);
  const { width, height } = whole;
  whole.close();
  const margin = actualMargin({ imgWidth: width, imgHeight: height, ...frame });
  if (!margin) return picture;
  const edge = Math.round((margin * width) / (frame.frameWidth + 2 * margin));
  return redraw(await createImageBitmap(picture, edge, edge, width - 2 * edge, height - 2 * edge));
}

/** Shows the plate under the design, where it lies in the printer. Answers the address of its picture. */
export async function showBehindDesign(
  ext: UvPrinter,
  picture: Blob,
  scanMode: BoardScanMode,
): Promise<string> {
  const { frameWidth: targetWidth, frameHeight: targetHeight } = plateFrames[scanMode];
  const img = URL.createObjectURL(await cropToPlate(picture, scanMode));
  ext.updateCanvasBackImg({ img, targetWidth, targetHeight }, true, ext.instanceId);
  return img;
}
