/** A picture of what was drawn. Some phones' browsers fail at this in one way, some in another. */
export async function canvasToBlob(
  source: HTMLCanvasElement,
  type = 'image/png',
  factor = 1,
  isFallbackForced = false,
): Promise<Blob> {
  const canvas = factor === 1 ? source : scaled(source, factor);
  const picture = isFallbackForced ? null : await encode(canvas, type, factor);
  if (picture) return picture;
  console.time('toBlob fallback');
  try {
    const read = await (await fetch(canvas.toDataURL(type, factor))).blob();
    // A canvas that is too large gives an address without a picture.
    if (read.size) return read;
  } catch (error) {
    console.error('canvasToBlob', error);
  } finally {
    console.timeEnd('toBlob fallback');
  }
  throw new Error('canvasToBlobError');
}

function scaled(source: HTMLCanvasElement, factor: number): HTMLCanvasElement {
  const canvas = document.createElement('canvas');
  canvas.width = Math.max(1, Math.floor(source.width * factor));
  canvas.height = Math.max(1, Math.floor(source.height * factor));
  const context = canvas.getContext('2d');
  if (!context) throw new Error('Canvas context is null');
  context.drawImage(source, 0, 0, canvas.width, canvas.height);
  return canvas;
}

async function encode(canvas: HTMLCanvasElement, type: string, factor: number): Promise<Blob | null> {
  const quality = type === 'image/jpeg' ? factor : undefined;
  console.time('toBlob');
  try {
    return await new Promise((resolve) => canvas.toBlob(resolve, type, quality));
  } catch {
    return null;
  } finally {
    console.timeEnd('toBlob');
  }
}
