import type { Logger } from '@/common/log';
import { TimeoutError } from '@/common/timing';
import { ReportWait } from '../reports/report-wait';

export interface WaitOptions {
  signal?: AbortSignal;
}

/** Callers that wait for a command from the device. Each command has one, and a new caller replaces the last one. */
export class CommandWaiters {
  private readonly waits = new Map<string, ReportWait<string>>();

  constructor(private readonly logger: Pick<Logger, 'log'>) {}

  wait(command: string, ms = 30_000, { signal }: WaitOptions = {}): Promise<string> {
    const { logger, waits } = this;
    logger.log('[ 注册监听 ] >', command);
    const wait = new ReportWait<string>({
      limit: ms,
      atLimit() {
        throw new TimeoutError(`wait ${command} timeout.`);
      },
      signal,
      abortError(reason) {
        logger.log('[ 中途取消 ] >', command);
        return { error: 'abort', reason };
      },
    });
    waits.set(command, wait);
    wait.onOver(() => {
      logger.log('[ 删除监听 ] >', command);
      // Another caller may wait for the same command by now.
      if (waits.get(command) === wait) waits.delete(command);
    });
    return wait.outcome;
  }

  arrived(command: string): void {
    this.waits.get(command)?.take(command);
  }
}
