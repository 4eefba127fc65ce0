import { startLimit, withTimeout } from '@/common/timing';
import { NO_ANSWER } from '../../bridge/hub';
import { type TransferKind, type TransferName, transferKinds } from './transfer-kinds';

/** How long the phone may take to confirm a cancel. Some never do. */
const CANCEL_MS = 3000;
/** A photo of whose end the phone tells nothing must not keep the next ones for good. */
const PHOTO_MS = 60_000;
/** So much later a phone may still begin to send what was ended while it read the file. */
const LATE_MS = 60_000;
/** So long the next order waits for that: events name no program, and one would pass for the other. */
const UNTOLD_MS = 10_000;

interface Transfer extends Pick<FollowOptions, 'onProgress' | 'stop'> {
  isAccepted?: boolean;
  /** It is told as failed. */
  isGivenUp?: boolean;
  /** When the phone has last told something of it. */
  heardAt?: number;
  resolve(result: unknown): void;
  /** Its caller hears that it has failed. An order that the phone sends all the same is ended. */
  giveUp(reason: unknown): void;
  /** The next one of its kind may begin. */
  makeRoom(): void;
}

interface FollowOptions {
  onProgress?: (progress: never) => void;
  start(): Promise<unknown>;
  /** Has the phone end it. */
  stop(): unknown;
  taskId?: string;
}

export interface FollowedTransfer<T> {
  readonly result: Promise<T>;
  /** Settles when the phone is through with it, maybe long after its caller has heard of the end. */
  readonly over: Promise<unknown>;
  cancel(): void;
  /** For the end of the one before it. */
  isWaiting?: boolean;
}

/** Follows the running transfers from their start to the event that ends them. */
export class Transfers {
  private readonly running = new Map<string, Transfer>();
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
        // A slow phone may have begun it only behind the first stop.
        if (isRunning() && !transfer.isAccepted) stop();
        transfer.isGivenUp = true;
        reject(reason);
        startLimit(UNTOLD_MS, makeRoom);
        setTimeout(() => fail(reason), LATE_MS);
      };
      /** What the phone goes on with would end in the place of the next one. */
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
          // A slow phone would go on sending what is told as failed, and the machine begin it.
          if (!isOrder || error !== NO_ANSWER) fail(error);
          else if (transfer.heardAt === undefined) end(error);
        },
      );
    }) as Promise<T>;
    return { result, over, cancel };
  }

  /** An earlier page has begun it. The phone may still read the file, and send it later. */
  endLeft(name: TransferName, stop: () => unknown): void {
    const { result, cancel } = this.begin(name, { start: async () => true, stop, onProgress: stop });
    result.catch(() => undefined);
    cancel();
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

    transfer.heardAt = Date.now();
    const report = kind.read(data);
    const hasFailed = report.error !== undefined;
    if (transfer.isGivenUp && 'progress' in report && !hasFailed) return void transfer.stop();
    // It may be the late end of the one before: then the phone would still begin this one.
    if (hasFailed) transfer.giveUp(new Error(report.error));
    if ('result' in report) {
      this.running.delete(key);
      transfer.resolve(report.result);
    }
    if (hasFailed || 'result' in report) transfer.makeRoom();
    if ('progress' in report) transfer.onProgress?.(report.progress as never);
  }
}
