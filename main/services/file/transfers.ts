import { withTimeout } from '@/common/timing';
import { NO_ANSWER } from '../../bridge/hub';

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

/** How long the phone may take to confirm a cancel. Some never do. */
const CANCEL_MS = 3000;
/** A photo of whose end the phone tells nothing must not keep the next ones for good. */
const PHOTO_MS = 60_000;
/** So much later a phone may still begin to send what was ended while it read the file. */
const LATE_MS = 60_000;

interface Transfer {
  isAccepted?: boolean;
  /** It is told as failed. */
  isGivenUp?: boolean;
  /** The phone has told something of it. */
  isHeard?: boolean;
  onProgress?: (progress: never) => void;
  resolve(result: unknown): void;
  reject(error: unknown): void;
}

interface FollowOptions extends Pick<Transfer, 'onProgress'> {
  start(): Promise<unknown>;
  /** Has the phone end it. */
  stop(): unknown;
  taskId?: string;
}

export interface FollowedTransfer<T> {
  readonly result: Promise<T>;
  cancel(): void;
  /** For the end of the one before it. */
  isWaiting?: boolean;
}

/** Follows the running transfers from their start to the event that ends them. */
export class Transfers {
  private readonly running = new Map<string, Transfer & Pick<FollowOptions, 'stop'>>();
  /** The last one of each kind that runs alone, until its end. */
  private readonly last = new Map<string, { end: Promise<unknown>; transfer: FollowedTransfer<unknown> }>();

  /** A later transfer without an id takes the place of the earlier one of its kind, unless it waits for it. */
  follow<T>(name: TransferName, options: FollowOptions): FollowedTransfer<T> {
    const { isAlone, isOrder, givesWay }: TransferKind = transferKinds[name];
    if (!isAlone) return this.begin<T>(name, options);
    const before = this.last.get(name);
    if (!before) return this.keepAsLast(name, this.begin<T>(name, options));

    if (givesWay) before.transfer.cancel();
    const over = isOrder ? before.end : withTimeout(before.end, PHOTO_MS).catch(() => undefined);
    let cancel!: () => void;
    const result = new Promise<T>((resolve, reject) => {
      let isCancelled = false;
      cancel = () => {
        isCancelled = true;
        reject(new Error('canceled'));
      };
      void over.then(() => {
        if (isCancelled) return;
        const begun = this.begin<T>(name, options);
        cancel = begun.cancel;
        transfer.isWaiting = false;
        begun.result.then(resolve, reject);
      });
    });
    const transfer: FollowedTransfer<T> = { result, cancel: () => cancel(), isWaiting: true };
    return this.keepAsLast(name, transfer, over);
  }

  /** The phone can't cancel what it has not been told of. */
  dropWaiting(name: TransferName): void {
    const last = this.last.get(name)?.transfer;
    if (last?.isWaiting) last.cancel();
  }

  private keepAsLast<T>(
    name: TransferName,
    transfer: FollowedTransfer<T>,
    before?: Promise<unknown>,
  ): FollowedTransfer<T> {
    const end = Promise.allSettled([before, transfer.result]).then(() => {
      if (this.last.get(name)?.end === end) this.last.delete(name);
    });
    this.last.set(name, { end, transfer });
    return transfer;
  }

  private begin<T>(
    name: TransferName,
    { start, stop, onProgress, taskId = '' }: FollowOptions,
  ): FollowedTransfer<T> {
    const { refusal, endsWithStart, isAlone, isOrder }: TransferKind = transferKinds[name];
    const key = name + taskId;
    let cancel!: () => void;
    const result = new Promise<unknown>((resolve, reject) => {
      const transfer: Transfer & Pick<FollowOptions, 'stop'> = { onProgress, resolve, reject, stop };
      const isRunning = () => this.running.get(key) === transfer;
      const fail = (error: unknown) => {
        if (isRunning()) this.running.delete(key);
        reject(error);
      };
      const giveUp = (reason: unknown) => {
        if (!isOrder) return fail(reason);
        // A slow phone may have begun it only behind the first stop.
        if (isRunning() && !transfer.isAccepted) stop();
        transfer.isGivenUp = true;
        reject(reason);
        setTimeout(() => fail(reason), LATE_MS);
      };
      const end = (reason: unknown) => {
        if (isAlone && !isRunning()) return;
        stop();
        if (isAlone) setTimeout(giveUp, CANCEL_MS, reason);
      };
      cancel = () => end(new Error('canceled'));
      this.running.set(key, transfer);
      start().then(
        (isAccepted) => {
          transfer.isAccepted = true;
          if (!isAccepted) fail(new Error(refusal));
          else if (endsWithStart) resolve(true);
        },
        (error) => {
          // A slow phone would go on sending what is told as failed, and the machine begin it.
          if (!isOrder || error !== NO_ANSWER) fail(error);
          else if (!transfer.isHeard) end(error);
        },
      );
    }) as Promise<T>;
    return { result, cancel };
  }

  /** The page goes: nobody could stop any more what a machine is being sent. */
  stopOrders(): void {
    for (const [name, { isOrder }] of Object.entries<TransferKind>(transferKinds)) {
      if (isOrder) this.running.get(name)?.stop();
    }
  }

  /** Takes the events of the file service; those that belong to no running transfer are ignored. */
  report(eventName: string, data: unknown): void {
    const kind: TransferKind | undefined = transferKinds[eventName as TransferName];
    const key = kind?.hasTaskId ? eventName + (data as { taskId: string }).taskId : eventName;
    const transfer = this.running.get(key);
    if (!transfer) return;

    transfer.isHeard = true;
    const report = kind.read(data);
    const hasFailed = report.error !== undefined;
    if (transfer.isGivenUp && 'progress' in report) return void transfer.stop();
    // It may be the late end of the one before: then the phone would still begin this one.
    if (hasFailed && kind.isOrder && !transfer.isAccepted) transfer.stop();
    if (hasFailed) transfer.reject(new Error(report.error));
    if ('result' in report) transfer.resolve(report.result);
    if (hasFailed || 'result' in report) this.running.delete(key);
    if ('progress' in report) transfer.onProgress?.(report.progress as never);
  }
}
