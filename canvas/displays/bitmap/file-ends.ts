import { fileOf, isFileKept, openFile } from './picture-file';

/** The first bytes and the last ones; nothing where they can't be read: the host may have released the file. */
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

/** GIF files, and WebP and PNG files whose head says so. */
export const mayMove = (start: string) =>
  start.startsWith('GIF8') ||
  start.slice(37, 41) === 'acTL' ||
  (start.slice(8, 16) === 'WEBPVP8X' && (start.charCodeAt(20) & 2) !== 0);

/** Only where the file is at hand: any other would be read as a whole for this. */
export const isAnimated = async (image: HTMLImageElement): Promise<boolean> =>
  (image.src.startsWith('data:') || isFileKept(image)) && mayMove((await readEnds(image)).start);

/** Of a picture whose file can't be read any more, nobody knows. */
export async function isKnownAsNoJpeg(image: HTMLImageElement): Promise<boolean> {
  const { start } = await readEnds(image);
  return start !== '' && !start.startsWith('\xff\xd8');
}
