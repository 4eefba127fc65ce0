import * as z from 'zod';
import { BusinessError, type CheckKey } from '@/common/business-error';
import { findMethod, requireExt } from '@/main/shell/bridge-support/device-access';
import { answer, defineEndpoint } from './registry';

/**
 * An endpoint that does no work of its own: it picks a target, makes sure that the method is there, calls
 * it and shapes the answer.
 */
export interface CallEndpoint<Request extends z.ZodType, Response extends z.ZodType> {
  url: string;
  description: string;
  throws?: CheckKey[];
  timeoutMs?: number;
  /** Takes nothing when absent. */
  request?: Request;
  /** Answers null when absent, whatever the method returned. */
  response?: Response;

  /** The active extension when absent. */
  target?(payload: z.output<Request>): object | Promise<object>;
  /** The method's name, or its dotted path below the target ("apis.enterLowPower"). */
  method: string;
  args?(payload: z.output<Request>): unknown[];
  /** The answer as it comes when absent. */
  shape?(result: unknown, payload: z.output<Request>): z.input<Response>;

  /**
   * A missing method fails with "METHOD_NOT_AVAILABLE". With "optional" the call is left out instead, with
   * "none" it fails like any other fault.
   */
  guard?: 'optional' | 'none';
  /** The error to fail with in place of the method's own. */
  mapError?(error: unknown, target: object): unknown;
}

export function defineCall<Request extends z.ZodType = z.ZodVoid, Response extends z.ZodType = z.ZodNull>(
  call: CallEndpoint<Request, Response>,
): void {
  const { url, description, throws, timeoutMs, request = z.void(), response = z.null() } = call;
  defineEndpoint({
    url,
    description,
    throws,
    timeoutMs,
    request: request as Request,
    response,
    async handler(payload) {
      const target = (await call.target?.(payload)) ?? requireExt();
      const result = await run(call, target, payload);
      if (!call.response) return answer();
      return answer(call.shape ? call.shape(result, payload) : result);
    },
  });
}

async function run<Request extends z.ZodType, Response extends z.ZodType>(
  { method, args, guard, mapError }: CallEndpoint<Request, Response>,
  target: object,
  payload: z.output<Request>,
): Promise<unknown> {
  const operation = findMethod(target, method);
  if (!operation) {
    if (guard === 'optional') return undefined;
    if (guard === 'none') throw new TypeError(`${method} is not a function`);
    throw new BusinessError('METHOD_NOT_AVAILABLE', `${method} is not available on current ext`);
  }
  try {
    return await operation(...(args?.(payload) ?? []));
  } catch (error) {
    throw mapError ? mapError(error, target) : error;
  }
}

/** The target of calls to one service of the active extension. */
export function extMember(name: string): () => object {
  return () => {
    const service = (requireExt() as unknown as Record<string, unknown>)[name];
    if (service && typeof service === 'object') return service;
    throw new BusinessError('METHOD_NOT_AVAILABLE', `${name} is not available on current ext`);
  };
}
