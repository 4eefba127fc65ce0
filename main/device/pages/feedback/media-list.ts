import type { UploaderItem } from '@/ui/input/uploader/uploader-item';
import { isVideoFile } from './media-files';

export const MOST_MEDIA = 10;

/** A photo or video of the report, from its choice until it is stored. */
export interface MediaItem extends UploaderItem {
  uuid: string;
  /** The path of a file on this phone. */
  path?: string;
  /** The public address once the file is stored. */
  ossUrl?: string;
}

const kindOf = (name: string) => {
  const isVideo = isVideoFile(name);
  return { isVideo, isImage: !isVideo, showInPreview: !isVideo };
};

/** The state of a file whose upload begins, or begins again. */
export const begun = (): Partial<MediaItem> => ({ status: 'uploading', message: '0%' });

/** A file on this phone, whose upload begins. */
export const pickedItem = (uuid: string, path: string, url: string): MediaItem => ({
  uuid,
  path,
  url,
  ...begun(),
  ...kindOf(path),
});

/** A file that another phone has already uploaded. A photo is ready at once; a video still needs its thumbnail. */
export function scannedItem(uuid: string, address: string): MediaItem {
  const kind = kindOf(address.split(/[?#]/)[0]!);
  return {
    uuid,
    url: address,
    ossUrl: address,
    ...kind,
    needThumbnail: true,
    videoThumbnail: '',
    thumbnailStatus: '',
    status: kind.isVideo ? 'uploading' : 'done',
  };
}

/** Inserts the item so that photos come before videos. */
export function addMedia(list: readonly MediaItem[], item: MediaItem): MediaItem[] {
  const at = item.isVideo ? list.length : list.findLastIndex(({ isImage }) => isImage) + 1;
  return [...list.slice(0, at), item, ...list.slice(at)];
}

export function changeMedia(
  list: readonly MediaItem[],
  uuid: string,
  changes: (item: MediaItem) => Partial<MediaItem>,
): MediaItem[] {
  return list.map((item) => (item.uuid === uuid ? { ...item, ...changes(item) } : item));
}

/** A late progress report must not change a file whose upload has ended. */
export const progressed = (percent: number) => (item: MediaItem) =>
  percent > 0 && item.status === 'uploading' ? { message: `${percent}%` } : {};

export const stored = (ossUrl: string) => (): Partial<MediaItem> => ({
  status: 'done',
  message: '100%',
  ossUrl,
});

export const withThumbnail = (videoThumbnail: string) => (): Partial<MediaItem> => ({
  videoThumbnail,
  needThumbnail: false,
  thumbnailStatus: 'success',
});
