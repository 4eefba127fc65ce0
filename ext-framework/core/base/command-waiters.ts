import type { Logger } from '@/common/log';
import { TimeoutError, withTimeout } from '@/common/timing';

export interface WaitOptions {
  signal?: AbortSignal;
}

/** Callers that wait for a command of the device: one for each command, the last one counts. */
export class CommandWaiters {
  readonly resolvers = new Map<string, (command: string) => void>();

  constructor(private readonly logger: Pick<Logger, 'log'>) {}

  async wait(command: string, ms = 30_000, { signal }: WaitOptions = {}): Promise<string> {
    this.logger.log('[ 注册监听 ] >', command);
    const { resolvers } = this;
    let resolver: ((command: string) => void) | undefined;
    let onAbort: (() => void) | undefined;
    const arrival = new Promise<string>((resolve, reject) => {
      resolver = resolve;
      resolvers.set(command, resolve);
      onAbort = () => {
        this.logger.log('[ 中途取消 ] >', command);
        reject({ error: 'abort', reason: signal?.reason });
      };
      if (signal?.aborted) onAbort();
      else signal?.addEventListener('abort', onAbort);
    });
    try {
      return await withTimeout(arrival, ms, new TimeoutError(`wait ${command} timeout.`));
    } finally {
      this.logger.log('[ 删除监听 ] >', command);
      signal?.removeEventListener('abort', onAbort!);
      // A later caller may wait for the same command by now.
      if (resolvers.get(command) === resolver) resolvers.delete(command);
    }
  }

  arrived(command: string): void {
    this.resolvers.get(command)?.(command);
  }
}
