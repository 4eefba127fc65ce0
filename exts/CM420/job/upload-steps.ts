import type { Cm420Apis } from '../api/requests';
import { JobFile } from './job-files';

/** The steps of an upload at which a cancel can end it, as the log names them. */
type UploadCheckpoint =
  | '设备前置校验期间'
  | '激光头归位前'
  | '激光头归位后'
  | '激光 gcode 文件上传前'
  | '激光加工参数下发前'
  | '喷墨产物上传前'
  | '喷墨加工参数下发前'
  | 'startProcess 前';

export class UploadCanceledError extends Error {
  override readonly name = 'UploadCanceledError';

  constructor(checkpoint: string, cause?: unknown) {
    super(`[CM420] uploadGCode 已被用户取消（${checkpoint}）`, { cause });
  }
}

export function throwIfUploadCanceled(signal: AbortSignal, checkpoint: UploadCheckpoint): void {
  if (signal.aborted) throw new UploadCanceledError(checkpoint, signal.reason);
}

export interface JobKind {
  name: string;
  upload: keyof Cm420Apis;
  /** The steps before the file, and before the record that tells what to do with it. A cancel ends the upload there. */
  before: [file: UploadCheckpoint, parameter: UploadCheckpoint];
  parameter: { filetype: string; filename: string };
}

export const laserJob: JobKind = {
  name: JobFile.program,
  upload: 'uploadGcodeFile',
  before: ['激光 gcode 文件上传前', '激光加工参数下发前'],
  parameter: { filetype: 'TXT', filename: 'gcode.txt' },
};
export const inkjetJob: JobKind = {
  name: JobFile.print,
  upload: 'uploadInkjetGcodeFile',
  before: ['喷墨产物上传前', '喷墨加工参数下发前'],
  parameter: { filetype: 'ZIP', filename: 'gcode.zip' },
};
