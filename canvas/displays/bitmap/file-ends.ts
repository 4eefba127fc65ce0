import { fileOf, isFileKept, openFile } from './picture-file';

/** The first and last bytes of the file. Empty if they can't be read, as when the host has released the file. */
export async function readEnds(image: HTMLImageElement): Promise<{ start: string; end: string }> {
  const { src: address } = image;
  try {
    if (address.startsWith('data:')) {
      const from = address.indexOf(',') + 1;
      return { start: atob(address.slice(from, from + 56)), end: atob(address.slice(-8)) };
    }
    if (address.startsWith('blob:')) {
      const file = await openFile(await fileOf(image));
      const read = async (part: Blob) => String.fromCharCode(...new Uint8Array(await part.arrayBuffer()));
      return { start: await read(file.slice(0, 42)), end: await read(file.slice(-4)) };
    }
  } catch {}
  return { start: '', end: '' };
}

/** Whether the file may be animated: GIF files, and WebP and PNG files whose header says so. */
export const mayMove = (start: string) =>
  start.startsWith('GIF8') ||
  start.slice(37, 41) === 'acTL' ||
  (start.slice(8, 16) === 'WEBPVP8X' && (start.charCodeAt(20) & 2) !== 0);

/** False if the file isn't at hand, as it would have to be read as a whole. */
export const isAnimated = async (image: HTMLImageElement): Promise<boolean> =>
  (image.src.startsWith('data:') || isFileKept(image)) && mayMove((await readEnds(image)).start);

/** False if the file can't be read any more. */
export async function isKnownAsNoJpeg(image: HTMLImageElement): Promise<boolean> {
  const { start } = await readEnds(image);
  return start !== '' && !start.startsWith('\xff\xd8');
}
