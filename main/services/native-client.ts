import { type BridgeEvent, DMService, type MiddleCenter } from '../bridge/hub';
import { createLogger } from '../bridge/logger';
import { gLinkGlobal } from '../bridge/platform';

// biome-ignore lint/suspicious/noExplicitAny: any function can be an operation
type Operation = (...args: any[]) => unknown;

interface NativeCallOptions<F extends Operation> {
  /** The native method, if its name differs from that of the operation. */
  method?: string;
  /** Creates the parameters; by default the list of the arguments. */
  params?: (...args: Parameters<F>) => unknown;
  /** Throws if the answer reports a failure. */
  check?: (answer: unknown) => void;
  /** Returns a result in place of the error, for callers that expect none. */
  onFailure?: (error: unknown) => ReturnType<F>;
  /** The result on other systems than Android, where nothing is sent. */
  offAndroid?: ReturnType<F>;
}

/** One operation of a native service, and how a call of the page becomes a request. */
export interface NativeCall<F extends Operation = Operation> extends NativeCallOptions<F> {
  timeout: number | undefined;
}

/**
 * One row in the table of a native service. `F` is the operation for the callers, with the plain result. `timeout` is in
 * milliseconds; without it the call waits until the native side answers.
 */
export function call<F extends Operation = () => unknown>(
  timeout?: number,
  options: NativeCallOptions<F> = {},
): NativeCall<F> {
  return { timeout, ...options };
}

type Operations<T> = {
  [K in keyof T]: T[K] extends NativeCall<infer F>
    ? (...args: Parameters<F>) => Promise<ReturnType<F>>
    : never;
};

/** How events of the service are handled, unless the client overrides `processEvent`. */
type EventPolicy = 'refuse' | 'ignore' | 'log';

/**
 * Creates the client class of a native service from the table of its calls. Operations that need more than one plain request
 * are methods of a subclass.
 */
export function nativeClient<T extends object>(
  serviceName: string,
  calls: T,
  { events = 'refuse' }: { events?: EventPolicy } = {},
): new (
  hub?: MiddleCenter,
) => DMService & Operations<T> {
  const name = serviceName.charAt(0).toUpperCase() + serviceName.slice(1);
  const logger = createLogger(`[${name}]`);

  class NativeClient extends DMService {
    constructor(hub?: MiddleCenter) {
      super(serviceName, hub);
    }

    override processEvent(event: BridgeEvent): void {
      if (events === 'refuse') super.processEvent(event);
      if (events === 'log') logger.log('processEvent', event);
    }
  }

  for (const [operation, row] of Object.entries<NativeCall>(calls as Record<string, NativeCall>)) {
    const { method = operation, params = (...args) => args, timeout, check, onFailure } = row;
    const value = async function (this: NativeClient, ...args: unknown[]) {
      if ('offAndroid' in row && !gLinkGlobal.gLinkIsAndroid) return row.offAndroid;
      const ask = async () => {
        const answer = await this.request(method, params(...args), timeout);
        check?.(answer);
        return answer;
      };
      return onFailure ? ask().catch(onFailure) : ask();
    };
    Object.defineProperty(NativeClient.prototype, operation, { value, writable: true, configurable: true });
  }
  return NativeClient as never;
}
