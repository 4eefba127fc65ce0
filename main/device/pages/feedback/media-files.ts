/**
 * Sorts files into photos and videos by the extension of their name alone, without reading their
 * content. The two tables drive everything else: the MIME type, the kind and the size limit all
 * follow from the table that holds the extension. An extension in neither table gives the unknown
 * type and no limit.
 */
const MIB = 1024 ** 2;

const PHOTOS: Record<string, string> = {
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  png: 'image/png',
  gif: 'image/gif',
  bmp: 'image/bmp',
  webp: 'image/webp',
  svg: 'image/svg+xml',
  ico: 'image/x-icon',
  tiff: 'image/tiff',
  tif: 'image/tiff',
};

const VIDEOS: Record<string, string> = {
  mp4: 'video/mp4',
  m4v: 'video/mp4',
  webm: 'video/webm',
  ogg: 'video/ogg',
  ogv: 'video/ogg',
  avi: 'video/avi',
  mov: 'video/quicktime',
  wmv: 'video/x-ms-wmv',
  flv: 'video/x-flv',
};

export const UNKNOWN_TYPE = 'application/octet-stream';

/** In lower case, without its dot. */
export const extensionOf = (name: string) => (name.includes('.') ? name.split('.').pop()!.toLowerCase() : '');
export const getFileName = (path: string) => path.split('/').pop() ?? '';
/**
 * Asks for own keys only, since a plain object also inherits names such as constructor, which a
 * file could have as its extension.
 */
export const isImageFile = (name: string) => Object.hasOwn(PHOTOS, extensionOf(name));
export const isVideoFile = (name: string) => Object.hasOwn(VIDEOS, extensionOf(name));

export function fileTypeMap(path: string): string {
  // The folders are cut off first, because a dot in one of them would be taken for the start of
  // the extension: /my.files/readme has none.
  const extension = extensionOf(getFileName(path));
  if (Object.hasOwn(PHOTOS, extension)) return PHOTOS[extension]!;
  return Object.hasOwn(VIDEOS, extension) ? VIDEOS[extension]! : UNKNOWN_TYPE;
}

export interface MediaLimit {
  /**
   * The largest size in bytes, for a photo 10 * 1,048,576 = 10,485,760.
   */
  bytes: number;
  /** The message for a file that is larger. */
  message: string;
  uniqueId: string;
}

const PHOTO_LIMIT: MediaLimit = {
  bytes: 10 * MIB,
  message: 't7k_app.upload_single_img_max_size',
  uniqueId: 'upload_img_max_size',
};
const VIDEO_LIMIT: MediaLimit = {
  bytes: 100 * MIB,
  message: 't7k_app.upload_single_video_max_size',
  uniqueId: 'upload_video_max_size',
};

/** Undefined for a file that is neither a photo nor a video. */
export function limitOf(name: string): MediaLimit | undefined {
  if (isImageFile(name)) return PHOTO_LIMIT;
  return isVideoFile(name) ? VIDEO_LIMIT : undefined;
}
