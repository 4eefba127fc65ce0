import { ReportWait } from './report-wait';

/** The user has ended what he waited for, which is no failure of the machine: callers tell them apart by the mark. */
export class DeviceCancellation extends Error {
  override readonly name: string = 'DeviceCancellation';
  readonly isDeviceCancellation = true;
}

export const isDeviceCancellation = (error: unknown): boolean =>
  (error as Partial<DeviceCancellation> | undefined)?.isDeviceCancellation === true;

export const waitAborted = (key: string) => new DeviceCancellation(`waitForSocketEvent aborted: ${key}`);

interface TopicWait<Topic extends string, Data> {
  readonly topic: Topic;
  readonly wait: ReportWait<Data>;
}

/** A machine that tells when its link is lost. */
interface LinkedMachine {
  on(name: 'disconnect', listener: () => void): unknown;
}

/** Who waits for the reports of one machine, by their topics. */
export class TopicWaits<Topic extends string, Data> {
  private waiting: TopicWait<Topic, Data>[] = [];

  constructor(machine?: LinkedMachine) {
    machine?.on('disconnect', () => this.failAll('device not connected'));
  }

  /** Resolves with the next report of the topic. Belongs ahead of the order that the report answers. */
  waitForSocketEvent(topic: Topic, ms: number, signal?: AbortSignal): Promise<Data> {
    const wait = new ReportWait<Data>({
      limit: ms,
      atLimit() {
        throw new Error(`waitForSocketEvent timeout: ${topic}`);
      },
      signal,
      abortError: () => waitAborted(topic),
    });
    this.waiting = [...this.waiting.filter(({ wait: { isOver } }) => !isOver), { topic, wait }];
    return wait.outcome;
  }

  /** One report ends one wait, the oldest. False when nobody waits. */
  serve(topic: Topic, data: Data): boolean {
    return this.waiting.some((known) => known.topic === topic && known.wait.take(data));
  }

  /** Nothing that was begun is reported any more, but under the topics that are kept. */
  failAll(reason: string, kept: readonly Topic[] = []): void {
    for (const { topic, wait } of this.waiting) if (!kept.includes(topic)) wait.fail(new Error(reason));
  }
}
