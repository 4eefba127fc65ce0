/** What one event reports about a transfer: its progress, or how it ended. */
interface Report {
  progress?: unknown;
  result?: unknown;
  error?: string;
}

export interface TransferKind {
  /** The native method that ends the transfer. */
  cancelMethod: string;
  /** The error text if the phone refuses the start. */
  refusal: string;
  /** The transfer counts as done once the phone has accepted it; its progress is still reported. */
  endsWithStart?: boolean;
  /** Several can run at the same time. Their events contain the id with which they were started. */
  hasTaskId?: boolean;
  /** Only one can run at a time, as the phone's events and its cancel don't say which one they mean. The next one waits. */
  isAlone?: boolean;
  /** If the next one is started, the user no longer wants this one, so it is cancelled. */
  givesWay?: boolean;
  /** A machine begins to work on what is sent. So the transfer must not go on when the page is closed. */
  isOrder?: boolean;
  read(data: unknown): Report;
}

const isNegative = (data: unknown) => Number.parseInt(String(data), 10) < 0;
const isNumber = (data: unknown) => Number.isFinite(Number(data));

/** These events are numbers, and don't report a success. */
const readProgress = (error: string) => (data: unknown) =>
  isNegative(data) ? { progress: data, error } : { progress: data };

function readGcodeUpload(data: unknown): Report {
  const error = 'uploadGcode error';
  if (isNumber(data)) return isNegative(data) ? { error } : { progress: data };
  try {
    return { result: JSON.parse(String(data)) };
  } catch {
    return { error };
  }
}

const downloadErrors: Record<number, string> = { [-2]: 'networkError', [-3]: 'cancel' };

/** The transfers that the phone accepts at once. It then reports their progress by events with the same name. */
export const transferKinds = {
  uploadGcode: {
    cancelMethod: 'cancelUploadGcode',
    refusal: 'upload error',
    isAlone: true,
    isOrder: true,
    read: readGcodeUpload,
  },
  uploadVyx: {
    cancelMethod: 'cancelUploadVyx',
    refusal: 'upload error',
    read: readProgress('uploadVyx error'),
  },
  uploadVyxFromSystem: {
    cancelMethod: 'cancelUploadVyxFromSystem',
    refusal: 'upload error',
    read: readProgress('uploadVyxFromSystem error'),
  },
  downloadVyx: {
    cancelMethod: 'cancelDownloadVyx',
    refusal: 'upload error',
    endsWithStart: true,
    read: readProgress('downloadVyx error'),
  },
  openCloudVyx: {
    cancelMethod: 'cancelDownloadVyx',
    refusal: 'open error',
    // Otherwise one project could be opened, and saved, in place of another.
    isAlone: true,
    givesWay: true,
    read: (data) => (isNumber(data) ? readProgress('openCloudVyx error')(data) : { result: data }),
  },
  uploadVyxPhoto: {
    cancelMethod: 'cancelUploadPhoto',
    refusal: 'uploadVyxPhoto error',
    // Otherwise a project could show one photo in place of another.
    isAlone: true,
    read(data) {
      const { code, progress, url } = data as { code: number; progress?: number; url?: string };
      if (code === 0) return { progress };
      if (code === 1) return { result: url };
      return { progress: code, error: code === -3 ? 'Cancel' : 'Network Error' };
    },
  },
  downloadFile: {
    cancelMethod: 'cancelDownloadFile',
    refusal: 'download error',
    hasTaskId: true,
    read(data) {
      const { code, progressValue, path } = data as { code: number; progressValue?: number; path?: string };
      if (code < 0) return { progress: code, error: downloadErrors[code] ?? 'downloadFile error' };
      return code === 1 ? { result: path } : { progress: progressValue };
    },
  },
} satisfies Record<string, TransferKind>;

export type TransferName = keyof typeof transferKinds;
