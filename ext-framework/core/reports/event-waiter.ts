import { TimeoutError } from '@/common/timing';
import { ReportWait, type ReportWaitOptions } from './report-wait';

/** The payload of an event that an extension emits for a report of its machine. */
export interface ReportPayload {
  info?: unknown;
}

/** Not every event brings a report's payload. */
type Listener = (payload?: unknown) => void;

/** An extension. Its model declares the events. */
interface EventSource<N extends string> {
  on(name: N, listener: Listener): unknown;
  off(name: N, listener: Listener): unknown;
}

type EventWaitOptions = Pick<ReportWaitOptions<ReportPayload>, 'condition' | 'signal' | 'question'> & {
  /** Milliseconds. */
  timeout?: number;
};

export interface EventWait<N extends string = string> extends EventWaitOptions {
  name: N;
  /** The event means that the action has failed. */
  isRejectEvent?: boolean;
}

export interface EventWaiter {
  promise: Promise<ReportPayload>;
  /** Ends the wait. The promise is never settled then. */
  clear(): void;
}

/** Waits until the machine reports the event. */
export function waitEvent<N extends string>(
  source: EventSource<NoInfer<N>>,
  name: N,
  { timeout = 60_000, ...options }: EventWaitOptions = {},
): EventWaiter {
  const wait = new ReportWait<ReportPayload>({
    ...options,
    limit: timeout,
    atLimit() {
      throw new TimeoutError(`wait event ${name} timeout: ${timeout}ms`);
    },
  });
  return listen(source, name, wait, wait.take);
}

/** Rejects when the event comes. */
export function waitEventReject<N extends string>(source: EventSource<NoInfer<N>>, name: N): EventWaiter {
  const wait = new ReportWait<ReportPayload>();
  const message = `reject for event ${name}`;
  return listen(source, name, wait, (data) => wait.fail({ code: name, message, data }));
}

function listen<N extends string>(
  source: EventSource<N>,
  name: N,
  wait: ReportWait<ReportPayload>,
  onEvent: (payload: ReportPayload) => unknown,
): EventWaiter {
  const listener: Listener = (payload) => void onEvent((payload ?? {}) as ReportPayload);
  source.on(name, listener);
  wait.onOver(() => source.off(name, listener));
  return { promise: wait.outcome, clear: () => void wait.leave() };
}

/**
 * Runs the action and waits for the first of the events that confirm it. Without confirming events the end of the action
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
