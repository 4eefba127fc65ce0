import type { Interceptor } from '../../foundation/interceptor';
import type { Numeric } from '../../foundation/units';
import type { MediaFile } from '../../media/media-file/media-file';

/** One length for both sides, or width and height. */
export type PreviewSize = Numeric | Numeric[];

/** One tile. The page owns the list: it uploads the files and sets `status` and `message`. */
export interface UploaderItem extends MediaFile {
  status?: '' | 'uploading' | 'failed' | 'done';
  message?: string;
  /** Asks the page for a thumbnail, until `thumbnailStatus` is set. */
  needThumbnail?: boolean;
  thumbnailStatus?: string;
  showInPreview?: boolean;
  imageFit?: string;
  deletable?: boolean;
  reupload?: boolean;
  previewSize?: PreviewSize;
  beforeDelete?: Interceptor;
}

export interface UploaderDetail {
  name: Numeric;
  index: number;
}
