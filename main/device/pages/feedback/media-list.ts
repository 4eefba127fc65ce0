import type { UploaderItem } from '@/ui/input/uploader/uploader-item';
import { isVideoFile } from './media-files';

export const MOST_MEDIA = 10;

/** A photo or video of the report, from its choice until it is stored. */
export interface MediaItem extends UploaderItem {
  uuid: string;
  /** Of a file of this phone. */
  path?: string;
  /** The public address once the file is stored. */
  ossUrl?: string;
}

const kindOf = (name: string) => {
  const isVideo = isVideoFile(name);
  return { isVideo, isImage: !isVideo, showInPreview: !isVideo };
};

/** Its upload begins, also once more. */
export const begun = (): Partial<MediaItem> => ({ status: 'uploading', message: '0%' });

/** A file of this phone, whose upload begins. */
export const pickedItem = (uuid: string, path: string, url: string): MediaItem => ({
  uuid,
  path,
  url,
  ...begun(),
  ...kindOf(path),
});

/** A file that another phone has stored already. Only a video is not ready: it wants its thumbnail. */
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

/** Photos stand before videos. */
export function addMedia(list: readonly MediaItem[], item: MediaItem): MediaItem[] {
  const at = item.isVideo ? list.length : list.findLastIndex(({ isImage }) => isImage) + 1;
  return list.toSpliced(at, 0, item);
}

export function changeMedia(
  list: readonly MediaItem[],
  uuid: string,
  changes: (item: MediaItem) => Partial<MediaItem>,
): MediaItem[] {
  return list.map((item) => (item.uuid === uuid ? { ...item, ...changes(item) } : item));
}

/** A late report leaves a file alone that has come to its end. */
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
