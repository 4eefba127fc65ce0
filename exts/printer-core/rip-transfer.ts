import type { Logger } from '@/common/log';
import type { ApiOperation } from '@/ext-framework/contract/device-api';
import { parseJsonOr } from './parse-json';
import { nativeProcessing } from './phone';
import { createUploadStatusThrottle } from './report-throttle';

export type UploadStatus = 'uploading' | 'success' | 'failure';

/**
 * Reads the path from a packer's answer, which may be a record, its JSON text or the bare path. Null when the packer has
 * failed.
 */
export function readZipPath(answer: unknown, logger: Logger): string | null {
  type Packed = { error?: unknown; zipPath?: string } | undefined;
  const result =
    typeof answer === 'string' ? parseJsonOr<Packed>(answer, { zipPath: answer }) : (answer as Packed);
  if (result?.error) logger.error('原生返回 error', result.error);
  else if (result?.zipPath) return result.zipPath;
  else logger.error('原生未返回 zipPath', answer);
  return null;
}

const toWholePercent = (value: number) => Math.min(Math.max(Math.round(value) || 0, 0), 100);

interface Progress {
  /** Bytes. */
  loaded?: number;
  total?: number;
  /** From 0 to 1. */
  progress?: number;
}

function sentPercent({ loaded, total, progress = 0 }: Progress, size: number): number {
  if (loaded === undefined) return toWholePercent(progress * 100);
  const whole = total || size;
  return whole > 0 ? toWholePercent((loaded / whole) * 100) : 0;
}

/** Tells the native screens how far the transfer of a job has come. */
export class TransferReports {
  private readonly throttle = createUploadStatusThrottle();

  constructor(
    private readonly logger: Logger,
    private readonly onPercent: (percent: number) => void,
  ) {}

  begin(): void {
    this.throttle.reset();
    this.follow('uploading', 0);
  }

  follow(status: UploadStatus, percent: number): void {
    this.onPercent(percent);
    this.report(status, percent);
  }

  /** Never fails: the transfer goes on even when the native screens can't be told. */
  report(status: UploadStatus, value: number): void {
    const native = nativeProcessing();
    if (!native.updateUploadGcodeStatus) return;
    const percent = toWholePercent(value);
    if (!this.throttle.shouldReport(status, percent)) return;
    const onFailure = (error: unknown) =>
      this.logger.warn('reportUploadStatus 失败: ', status, percent, error);
    try {
      native.updateUploadGcodeStatus(status, percent).catch(onFailure);
    } catch (error) {
      onFailure(error);
    }
  }
}

interface ArchiveUpload {
  archive: Blob;
  params: { filename: string; filetype: number };
  signal: AbortSignal;
  reports: TransferReports;
}

/** Sends a packed job. Its reports must have begun. Fails when aborted, even if the printer has the job by then. */
export async function uploadArchive(send: ApiOperation, upload: ArchiveUpload): Promise<void> {
  const { archive, params, signal, reports } = upload;
  // A full phone may write an empty archive, and the printer may still have the job before.
  if (!archive.size) throw new Error('the package of the job is empty');
  await send({
    // The phone may tell any type for the file, so the right one is set here.
    data: archive.slice(0, archive.size, 'application/zip'),
    params,
    signal,
    onUploadProgress: (event: Progress) => {
      if (!signal.aborted) reports.follow('uploading', sentPercent(event, archive.size));
    },
  });
  signal.throwIfAborted();
  reports.follow('success', 100);
}
