/** What one event tells of a transfer: how far it is, or how it ended. */
interface Report {
  progress?: unknown;
  result?: unknown;
  error?: string;
}

interface TransferKind {
  /** The native method that ends the transfer. */
  cancelMethod: string;
  /** The failure of a start that the phone refuses. */
  refusal: string;
  /** The transfer counts as done once the phone has accepted it; its progress is still reported. */
  endsWithStart?: boolean;
  /** Several can run at a time: their events carry the id that they were started with. */
  hasTaskId?: boolean;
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
  uploadGcode: { cancelMethod: 'cancelUploadGcode', refusal: 'upload error', read: readGcodeUpload },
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
    read: (data) => (isNumber(data) ? readProgress('openCloudVyx error')(data) : { result: data }),
  },
  uploadVyxPhoto: {
    cancelMethod: 'cancelUploadPhoto',
    refusal: 'uploadVyxPhoto error',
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

interface Transfer {
  onProgress?: (progress: never) => void;
  resolve(result: unknown): void;
  reject(error: unknown): void;
}

interface FollowOptions extends Pick<Transfer, 'onProgress'> {
  taskId?: string;
}

/** Follows the running transfers from their start to the event that ends them. */
export class Transfers {
  private readonly running = new Map<string, Transfer>();

  /** A later transfer without an id takes the place of the earlier one of its kind. */
  follow<T>(
    name: TransferName,
    start: () => Promise<unknown>,
    { onProgress, taskId = '' }: FollowOptions,
  ): Promise<T> {
    const { refusal, endsWithStart }: TransferKind = transferKinds[name];
    const key = name + taskId;
    return new Promise<unknown>((resolve, reject) => {
      const transfer = { onProgress, resolve, reject };
      const fail = (error: unknown) => {
        if (this.running.get(key) === transfer) this.running.delete(key);
        reject(error);
      };
      this.running.set(key, transfer);
      start().then((isAccepted) => {
        if (!isAccepted) fail(new Error(refusal));
        else if (endsWithStart) resolve(true);
      }, fail);
    }) as Promise<T>;
  }

  /** Takes the events of the file service; those that belong to no running transfer are ignored. */
  report(eventName: string, data: unknown): void {
    const kind: TransferKind | undefined = transferKinds[eventName as TransferName];
    const key = kind?.hasTaskId ? eventName + (data as { taskId: string }).taskId : eventName;
    const transfer = this.running.get(key);
    if (!transfer) return;

    const report = kind.read(data);
    const hasFailed = report.error !== undefined;
    if (hasFailed) transfer.reject(new Error(report.error));
    if ('result' in report) transfer.resolve(report.result);
    if (hasFailed || 'result' in report) this.running.delete(key);
    if ('progress' in report) transfer.onProgress?.(report.progress as never);
  }
}
