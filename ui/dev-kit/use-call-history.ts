import { reactive, shallowReactive } from 'vue';
import { formatTime } from '@/common/local-time';
import { dump } from './dump';

/** One call of a debug page. Its result is added when it has ended. */
export interface DebugLogEntry {
  readonly time: string;
  readonly method: string;
  /** The arguments, if there are any. */
  readonly params?: string;
  status: 'pending' | 'success' | 'error';
  result?: string;
  /** Milliseconds. */
  duration?: number;
}

export type CallHistory = ReturnType<typeof useCallHistory>;

const textOf = (failure: unknown) => (failure instanceof Error ? failure.message : dump(failure));

/** A history for pages with many buttons: each call with its arguments, its result and its duration. */
export function useCallHistory() {
  /** The newest first. */
  const entries = shallowReactive<DebugLogEntry[]>([]);
  const busy = reactive(new Set<string>());

  function add(method: string, args: unknown, rest: Pick<DebugLogEntry, 'status' | 'result'>): DebugLogEntry {
    const params = args === undefined ? undefined : dump(args);
    const time = formatTime(new Date(), 'HH:mm:ss.SSS');
    const entry = shallowReactive<DebugLogEntry>({ time, method, params, ...rest });
    entries.unshift(entry);
    return entry;
  }

  return {
    entries,
    /** The keys of running calls. Their buttons are disabled. */
    busy,
    /** Never throws. A failure becomes the result of the entry. */
    async run(method: string, args: unknown, call: () => unknown, key = method): Promise<void> {
      busy.add(key);
      const entry = add(method, args, { status: 'pending' });
      const start = Date.now();
      try {
        const result = await call();
        Object.assign(entry, { status: 'success', result: dump(result) });
      } catch (error) {
        Object.assign(entry, { status: 'error', result: textOf(error) });
      }
      entry.duration = Date.now() - start;
      busy.delete(key);
    },
    /** Notes a synchronous call. */
    runNow(method: string, args: unknown, call: () => unknown): void {
      try {
        call();
        add(method, args, { status: 'success', result: 'done' });
      } catch (error) {
        add(method, args, { status: 'error', result: textOf(error) });
      }
    },
    /** Notes a value that was shown without a call. */
    show: (method: string, result: string) => void add(method, undefined, { status: 'success', result }),
    /** Notes why a call was not made. */
    refuse: (method: string, reason: string) =>
      void add(method, undefined, { status: 'error', result: reason }),
    clear: () => void entries.splice(0),
  };
}
