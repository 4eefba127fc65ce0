import { startLimit, withTimeout } from '@/common/timing';
import { NO_ANSWER } from '../../bridge/hub';
import { type TransferKind, type TransferName, transferKinds } from './transfer-kinds';

/** How long the phone may take to confirm a cancel. Some never do. */
const CANCEL_MS = 3000;
/** How long the next photo waits at most. The phone may never report the end of the one before. */
const PHOTO_MS = 60_000;
/** A phone that was reading the file when the transfer was cancelled may still begin to send it within this time. */
const LATE_MS = 60_000;
/** How long the next order waits for this. The events don't name the program, so one could pass for the other. */
const UNTOLD_MS = 10_000;

interface Transfer extends Pick<FollowOptions, 'onProgress' | 'stop'> {
  isAccepted?: boolean;
  /** Its caller was told that it has failed. */
  isGivenUp?: boolean;
  /** When the phone last reported something about it. */
  heardAt?: number;
  resolve(result: unknown): void;
  /** Tells the caller that the transfer has failed. If the phone sends an order all the same, it is stopped. */
  giveUp(reason: unknown): void;
  /** Lets the next transfer of its kind begin. */
  makeRoom(): void;
}

interface FollowOptions {
  onProgress?: (progress: never) => void;
  start(): Promise<unknown>;
  /** Makes the phone end the transfer. */
  stop(): unknown;
  taskId?: string;
}

export interface FollowedTransfer<T> {
  readonly result: Promise<T>;
  /** Settles when the phone has finished with the transfer, maybe long after its caller was told of the end. */
  readonly over: Promise<unknown>;
  cancel(): void;
  /** Still waits until the transfer before it has ended. */
  isWaiting?: boolean;
}

/** Follows the running transfers from their start to the event that ends them. */
export class Transfers {
  private readonly running = new Map<string, Transfer>();
  /** The last transfer of each kind that runs alone, until it has ended. */
  private readonly last = new Map<string, { end: Promise<unknown>; transfer: FollowedTransfer<unknown> }>();

  /** A new transfer without an id replaces the running one of its kind. If the kind runs alone, it waits instead. */
  follow<T>(name: TransferName, options: FollowOptions): FollowedTransfer<T> {
    const { isAlone, isOrder, givesWay }: TransferKind = transferKinds[name];
    if (!isAlone) return this.begin<T>(name, options);
    const before = this.last.get(name);
    if (!before) return this.keepAsLast(name, this.begin<T>(name, options));

    if (givesWay) before.transfer.cancel();
    const over = isOrder ? before.end : withTimeout(before.end, PHOTO_MS).catch(() => undefined);
    let cancel!: () => void;
    let begun: FollowedTransfer<T> | undefined;
    const result = new Promise<T>((resolve, reject) => {
      let isCancelled = false;
      cancel = () => {
        isCancelled = true;
        reject(new Error('canceled'));
      };
      void over.then(() => {
        if (isCancelled) return;
        begun = this.begin<T>(name, options);
        cancel = begun.cancel;
        transfer.isWaiting = false;
        begun.result.then(resolve, reject);
      });
    });
    const isOver = result.catch(() => undefined).then(() => begun?.over);
    const transfer: FollowedTransfer<T> = { result, over: isOver, cancel: () => cancel(), isWaiting: true };
    return this.keepAsLast(name, transfer, over);
  }

  /** Cancels a transfer that still waits, as the phone doesn't know it yet and can't do this. */
  dropWaiting(name: TransferName): void {
    const last = this.last.get(name)?.transfer;
    if (last?.isWaiting) last.cancel();
  }

  private keepAsLast<T>(
    name: TransferName,
    transfer: FollowedTransfer<T>,
    before?: Promise<unknown>,
  ): FollowedTransfer<T> {
    const end = Promise.all([before, transfer.over]).then(() => {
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
    let makeRoom!: () => void;
    const over = new Promise<void>((resolve) => {
      makeRoom = resolve;
    });
    const result = new Promise<unknown>((resolve, reject) => {
      const isRunning = () => this.running.get(key) === transfer;
      const fail = (error: unknown) => {
        if (isRunning()) this.running.delete(key);
        reject(error);
        makeRoom();
      };
      const giveUp = (reason: unknown) => {
        if (!isOrder) return fail(reason);
        // A slow phone may have begun only after the first stop, so it is stopped again.
        if (isRunning() && !transfer.isAccepted) stop();
        transfer.isGivenUp = true;
        reject(reason);
        startLimit(UNTOLD_MS, makeRoom);
        setTimeout(() => fail(reason), LATE_MS);
      };
      /** Waits until the phone reports nothing more about the transfer. Its late end would otherwise end the next one. */
      const failOnceSilent = (reason: unknown) => {
        const remaining = (transfer.heardAt ?? 0) + CANCEL_MS - Date.now();
        if (remaining <= 0) return fail(reason);
        transfer.isGivenUp = true;
        reject(reason);
        setTimeout(failOnceSilent, remaining, reason);
      };
      const transfer: Transfer = { onProgress, resolve, giveUp, makeRoom, stop };
      const end = (reason: unknown) => {
        if (isAlone && !isRunning()) return;
        stop();
        if (isAlone) setTimeout(isOrder ? giveUp : failOnceSilent, CANCEL_MS, reason);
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
          // No answer is no refusal: a slow phone might go on sending an order that was reported as failed, and the machine
          // would begin. So it is stopped.
          if (!isOrder || error !== NO_ANSWER) fail(error);
          else if (transfer.heardAt === undefined) end(error);
        },
      );
    }) as Promise<T>;
    return { result, over, cancel };
  }

  /** Ends a transfer that an earlier page has started. The phone may still be reading the file, and send it later. */
  endLeft(name: TransferName, stop: () => unknown): void {
    const { result, cancel } = this.begin(name, { start: async () => true, stop, onProgress: stop });
    result.catch(() => undefined);
    cancel();
  }

  /** Called when the page is closed: after that nobody could stop what is being sent to a machine. */
  stopOrders(): void {
    for (const [name, { isOrder }] of Object.entries<TransferKind>(transferKinds)) {
      if (isOrder) this.running.get(name)?.stop();
    }
  }

  /** Handles the events of the file service. Events that belong to no running transfer are ignored. */
  report(eventName: string, data: unknown): void {
    const kind: TransferKind | undefined = transferKinds[eventName as TransferName];
    const key = kind?.hasTaskId ? eventName + (data as { taskId: string }).taskId : eventName;
    const transfer = this.running.get(key);
    if (!transfer) return;

    transfer.heardAt = Date.now();
    const report = kind.read(data);
    const hasFailed = report.error !== undefined;
    if (transfer.isGivenUp && 'progress' in report && !hasFailed) return void transfer.stop();
    // The failure may belong to the transfer before this one, and the phone would still begin this one. So it is given up,
    // not just forgotten.
    if (hasFailed) transfer.giveUp(new Error(report.error));
    if ('result' in report) {
      this.running.delete(key);
      transfer.resolve(report.result);
    }
    if (hasFailed || 'result' in report) transfer.makeRoom();
    if ('progress' in report) transfer.onProgress?.(report.progress as never);
  }
}
