import { startLimit, TimeoutError } from '@/common/timing';

/** What comes with an event that an extension emits under the name of a report. */
export interface ReportPayload {
  info?: unknown;
}

/** Not every event brings a report's payload. */
type Listener = (payload?: unknown) => void;

/** An extension: its model declares the events. */
interface EventSource<N extends string> {
  on(name: N, listener: Listener): unknown;
  off(name: N, listener: Listener): unknown;
}

export interface EventWait<N extends string = string> {
  name: N;
  /** Milliseconds. */
  timeout?: number;
  /** Payloads for which it is false are passed over. */
  condition?(payload: ReportPayload): boolean;
  /** The event means that the action has failed. */
  isRejectEvent?: boolean;
}

export interface EventWaiter {
  promise: Promise<ReportPayload>;
  /** Ends the wait; the promise stays open. */
  clear(): void;
}

/** Waits for the machine to report the event. */
export function waitEvent<N extends string>(
  source: EventSource<NoInfer<N>>,
  name: N,
  { timeout = 60_000, condition = () => true }: Pick<EventWait, 'timeout' | 'condition'> = {},
): EventWaiter {
  return listen(source, name, (resolve, reject) => {
    const error = new TimeoutError(`wait event ${name} timeout: ${timeout}ms`);
    return {
      stopLimit: startLimit(timeout, () => reject(error)),
      onEvent: (payload) => condition(payload) && resolve(payload),
    };
  });
}

/** Fails when the event comes. */
export function waitEventReject<N extends string>(source: EventSource<NoInfer<N>>, name: N): EventWaiter {
  return listen(source, name, (_, reject) => ({
    onEvent: (data) => reject({ code: name, message: `reject for event ${name}`, data }),
  }));
}

/**
 * Runs the action and waits for the first of the events that confirm it. With none to wait for, the action's end
 * counts, unless one of the others comes first.
 */
export async function doUntilEvents<N extends string>(
  source: EventSource<NoInfer<N>>,
  action: () => Promise<unknown>,
  events: readonly EventWait<N>[],
): Promise<ReportPayload> {
  const waiters = events.map(({ name, isRejectEvent, ...options }) =>
    isRejectEvent ? waitEventReject(source, name) : waitEvent(source, name, options),
  );
  const event = Promise.race(waiters.map(({ promise }) => promise));
  try {
    if (events.every(({ isRejectEvent }) => isRejectEvent)) {
      await Promise.race([action(), event]);
      return {};
    }
    const [payload] = await Promise.all([event, action()]);
    return payload;
  } finally {
    for (const { clear } of waiters) clear();
  }
}

type Settle = (
  resolve: (payload: ReportPayload) => void,
  reject: (reason: unknown) => void,
) => { stopLimit?(): void; onEvent(payload: ReportPayload): unknown };

function listen<N extends string>(source: EventSource<N>, name: N, settle: Settle): EventWaiter {
  let clear = () => {};
  const promise = new Promise<ReportPayload>((resolve, reject) => {
    const end =
      <T>(settled: (value: T) => void) =>
      (value: T) => {
        clear();
        settled(value);
      };
    const { stopLimit, onEvent } = settle(end(resolve), end(reject));
    const listener: Listener = (payload) => void onEvent((payload ?? {}) as ReportPayload);
    clear = () => {
      stopLimit?.();
      source.off(name, listener);
    };
    source.on(name, listener);
  });
  return { promise, clear: () => clear() };
}
