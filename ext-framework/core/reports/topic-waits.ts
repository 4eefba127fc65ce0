import { ReportWait } from './report-wait';

/** The user has cancelled what he waited for. Callers recognise this by the mark, as it is no failure of the machine. */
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

/** A machine that emits an event when its connection is lost. */
interface LinkedMachine {
  on(name: 'disconnect', listener: () => void): unknown;
}

/** The waits for reports of one machine, by their topics. */
export class TopicWaits<Topic extends string, Data> {
  private waiting: TopicWait<Topic, Data>[] = [];

  constructor(machine?: LinkedMachine) {
    machine?.on('disconnect', () => this.failAll('device not connected'));
  }

  /** Resolves with the next report of the topic. To be called before the order that causes the report. */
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

  /** A report ends only the oldest wait for its topic. False when there is none. */
  serve(topic: Topic, data: Data): boolean {
    return this.waiting.some((known) => known.topic === topic && known.wait.take(data));
  }

  /** After this, no reports come for work that has begun, except under the topics in `kept`. */
  failAll(reason: string, kept: readonly Topic[] = []): void {
    for (const { topic, wait } of this.waiting) if (!kept.includes(topic)) wait.fail(new Error(reason));
  }
}
