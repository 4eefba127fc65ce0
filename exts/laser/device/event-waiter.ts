import { TimeoutError } from '@/common/timing';
import type { DeviceEventPayload, DeviceWorkEvent } from '../series/states';
import type { SabloMaxDevice } from './sablo-max-device';

type EventSource = Pick<SabloMaxDevice, 'on' | 'off'>;

export interface EventWait {
  name: DeviceWorkEvent;
  /** Milliseconds. */
  timeout?: number;
  /** Payloads for which it is false are passed over. */
  condition?(payload: DeviceEventPayload): boolean;
  /** The event means that the action has failed. */
  isRejectEvent?: boolean;
}

export interface EventWaiter {
  promise: Promise<DeviceEventPayload>;
  /** Ends the wait; the promise stays open. */
  clear(): void;
}

/** Waits for the machine to report the event. */
export function waitEvent(
  source: EventSource,
  name: DeviceWorkEvent,
  { timeout = 60_000, condition = () => true }: Pick<EventWait, 'timeout' | 'condition'> = {},
): EventWaiter {
  return listen(source, name, (resolve, reject) => {
    const error = new TimeoutError(`wait event ${name} timeout: ${timeout}ms`);
    return {
      timer: setTimeout(() => reject(error), timeout),
      onEvent: (payload) => condition(payload) && resolve(payload),
    };
  });
}

/** Fails when the event comes. */
export function waitEventReject(source: EventSource, name: DeviceWorkEvent): EventWaiter {
  return listen(source, name, (_, reject) => ({
    onEvent: (data) => reject({ code: name, message: `reject for event ${name}`, data }),
  }));
}

/**
 * Runs the action and waits for the first of the events that confirm it. With none to wait for, the action's end
 * counts, unless one of the others comes first.
 */
export async function doUntilEvents(
  source: EventSource,
  action: () => Promise<unknown>,
  events: readonly EventWait[],
): Promise<DeviceEventPayload> {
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
  resolve: (payload: DeviceEventPayload) => void,
  reject: (reason: unknown) => void,
) => { timer?: ReturnType<typeof setTimeout>; onEvent(payload: DeviceEventPayload): unknown };

function listen(source: EventSource, name: DeviceWorkEvent, settle: Settle): EventWaiter {
  let clear = () => {};
  const promise = new Promise<DeviceEventPayload>((resolve, reject) => {
    const end =
      <T>(settled: (value: T) => void) =>
      (value: T) => {
        clear();
        settled(value);
      };
    const { timer, onEvent } = settle(end(resolve), end(reject));
    const listener = (payload: DeviceEventPayload = {}) => void onEvent(payload);
    clear = () => {
      clearTimeout(timer);
      source.off(name, listener);
    };
    source.on(name, listener);
  });
  return { promise, clear: () => clear() };
}
