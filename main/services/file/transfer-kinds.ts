/** What one event tells of a transfer: how far it is, or how it ended. */
interface Report {
  progress?: unknown;
  result?: unknown;
  error?: string;
}

export interface TransferKind {
  /** The native method that ends the transfer. */
  cancelMethod: string;
  /** The failure of a start that the phone refuses. */
  refusal: string;
  /** The transfer counts as done once the phone has accepted it; its progress is still reported. */
  endsWithStart?: boolean;
  /** Several can run at a time: their events carry the id that they were started with. */
  hasTaskId?: boolean;
  /** The phone tells all of them by one event, and ends whichever runs: the next one waits. */
  isAlone?: boolean;
  /** Who begins the next one wants this one no longer. */
  givesWay?: boolean;
  /** A machine begins what it brings: none goes on without its page. */
  isOrder?: boolean;
  read(data: unknown): Report;
}

const isNegative = (data: unknown) => Number.parseInt(String(data), 10) < 0;
const isNumber = (data: unknown) => Number.isFinite(Number(data));

/** Events of these kinds are numbers; they say nothing of success. */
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

/** The transfers that the phone accepts at once and then reports by events of the same name. */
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
    // One project would be opened, and saved, in the place of another.
    isAlone: true,
    givesWay: true,
    read: (data) => (isNumber(data) ? readProgress('openCloudVyx error')(data) : { result: data }),
  },
  uploadVyxPhoto: {
    cancelMethod: 'cancelUploadPhoto',
    refusal: 'uploadVyxPhoto error',
    // A project would show one photo in the place of another.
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
