/** A file to show: picked on this phone, or known by its address. */
export interface MediaFile {
  file?: File;
  objectUrl?: string;
  content?: string | ArrayBuffer;
  url?: string;
  name?: string;
  isVideo?: boolean;
  isImage?: boolean;
  videoThumbnail?: string;
}

export type MediaKind = 'image' | 'video' | 'file';

/**
 * The patterns are tied to the end of the text, so a query or fragment must be cut off before.
 */
const ENDINGS: readonly [MediaKind, RegExp][] = [
  ['video', /\.(mp4|m4v|mov|webm|3gp|mkv|avi)$/i],
  ['image', /\.(jpe?g|png|gif|webp|svg|bmp|avif|heic)$/i],
];

function kindOfType(type: string): MediaKind {
  return type.startsWith('image/') ? 'image' : type.startsWith('video/') ? 'video' : 'file';
}

/** The address from which the content can be loaded. */
export function sourceOf({ objectUrl, content, url }: MediaFile): string | undefined {
  // An empty address counts as absent here, and an `ArrayBuffer` is passed over.
  return objectUrl || (typeof content === 'string' ? content : undefined) || url;
}

/**
 * Goes from the surest sign to the weakest: flags, the file's type, the type in a data address,
 * and last the ending.
 */
export function kindOf(item: MediaFile): MediaKind {
  if (item.isVideo) return 'video';
  if (item.isImage) return 'image';
  if (item.file?.type) return kindOfType(item.file.type);
  const source = sourceOf(item) ?? '';
  const [, dataType] = /^data:([^;,]+)/.exec(source) ?? [];
  if (dataType) return kindOfType(dataType);
  // “clip.MP4?token=a.png” becomes “clip.MP4”, so it is a video and not an image.
  const path = (item.file?.name ?? source).split(/[?#]/)[0]!;
  return ENDINGS.find(([, ending]) => ending.test(path))?.[0] ?? 'file';
}

export function nameOf({ file, name, url = '' }: MediaFile): string {
  const inAddress = /^(data|blob):/.test(url) ? '' : /[^/?#]*(?=[?#]|$)/.exec(url)![0];
  // `??` keeps a name that is empty on purpose.
  return name ?? file?.name ?? inAddress;
}
