import { hasPassed } from '@/common/timing';

/** Lets every change of the status through, but a transfer's progress only once per interval. */
export function createUploadStatusThrottle(intervalMs = 200) {
  let last: { status: string; percent: number; time: number } | undefined;
  return {
    shouldReport(status: string, percent: number): boolean {
      const time = Date.now();
      const isRepeated = status === 'uploading' && last?.status === status;
      if (isRepeated && (last!.percent === percent || !hasPassed(intervalMs, last!.time))) return false;
      last = { status, percent, time };
      return true;
    },
    reset(): void {
      last = undefined;
    },
  };
}
export { createUploadStatusThrottle as uploadReportThrottle };
