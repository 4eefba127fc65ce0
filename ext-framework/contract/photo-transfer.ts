import type { ValueOf } from '@/common/value-set';

/** Results of a photo transfer from the phone. */
export const UploadState = {
  NONE: '',
  UPLOAD_CANCEL: 'upload-cancel',
  UPLOAD_ERROR: 'upload-error',
  UPLOAD_SUCCESS: 'upload-success',
  SCANED: 'scaned',
} as const;
export type UploadState = ValueOf<typeof UploadState>;
