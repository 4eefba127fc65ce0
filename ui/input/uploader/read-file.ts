/*
 * Turns a picked file into an item for the uploader's list and tells whether a file exceeds the
 * size limit. A failed read is logged and swallowed, so one unreadable file doesn't reject the
 * promise for its item.
 */
import type { UploaderItem } from './uploader-item';

export type ResultType = 'dataUrl' | 'text' | 'arrayBuffer' | 'file';

function readContent(file: File, resultType: ResultType): Promise<string | ArrayBuffer | undefined> {
  // Nothing is read here. The undefined result makes itemOfFile leave out the `content` key.
  if (resultType === 'file') return Promise.resolve(undefined);
  if (resultType === 'text') return file.text();
  if (resultType === 'arrayBuffer') return file.arrayBuffer();
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(reader.result ?? undefined);
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(file);
  });
}

/** The item for a picked file. If the file can't be read, the item has no content. */
export async function itemOfFile(file: File, resultType: ResultType): Promise<UploaderItem> {
  const content = await readContent(file, resultType).catch((error) => {
    console.warn('[uploader] the file could not be read', error);
    return undefined;
  });
  const isVideo = file.type.startsWith('video/');
  // The object URL keeps the file available until it is revoked or the document goes away.
  return {
    file,
    status: '',
    message: '',
    objectUrl: URL.createObjectURL(file),
    ...(content === undefined ? {} : { content }),
    ...(isVideo ? { isVideo, needThumbnail: true } : {}),
  };
}

export type MaxSize = number | string | ((file: File) => boolean);

/**
 * A file of exactly the limit passes: 20 bytes aren't too large for 20 or "20".
 */
export function isTooLarge(file: File | undefined, maxSize: MaxSize): boolean {
  if (!file) return false;
  return typeof maxSize === 'function' ? maxSize(file) : file.size > Number(maxSize);
}
