import * as z from 'zod';
import { BusinessError, type CheckKey } from '@/common/business-error';
import { createTaggedLogger } from '@/common/log';
import { findMethod, requireExt } from './device-access';
import { maskedFailure } from './errors';
import { assertNotHeld } from './held-calls';
import { answer, type BridgeEndpoint, type HandlerResult } from './registry';
import { endFrame, endJob, endUpload, whileFraming, whilePreparing, whileSending } from './sent-jobs';

const logger = createTaggedLogger('[BridgeRpc]');

/** What the native side knows of an endpoint. */
interface Declaration<Request extends z.ZodType, Response extends z.ZodType> {
  url: string;
  description: string;
  throws?: CheckKey[];
  timeoutMs?: number;
  /** Takes nothing when absent. */
  request?: Request;
  /** Answers null when absent, whatever the work gave. */
  response?: Response;
  /** What it does for a job of the active machine. */
  job?: keyof typeof jobSteps;
  /**
   * A machine begins to burn, print, heat or move by it, or forgets or installs something. What sends a job or a frame is
   * taken for such a call unless it says no. Of some, only the payload tells.
   */
  begins?: boolean | ((payload: z.output<Request>) => boolean);
  /** Whose own screens make the call; any model's when absent. */
  models?: readonly string[];
}

/**
 * An endpoint that does no work of its own: it picks a target, makes sure that the method is there, calls
 * it and shapes the answer.
 */
export interface CallEndpoint<Request extends z.ZodType, Response extends z.ZodType>
  extends Declaration<Request, Response> {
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
  /** Answers without waiting for the method, whose failure is only logged. */
  isDetached?: boolean;
}

/** An endpoint with work of its own. */
export interface WorkEndpoint<Request extends z.ZodType, Response extends z.ZodType>
  extends Declaration<Request, Response> {
  run(payload: z.output<Request>): z.input<Response> | Promise<z.input<Response>>;
}

/** Makes an endpoint of one row of a table. */
export function callEndpoint<Request extends z.ZodType = z.ZodVoid, Response extends z.ZodType = z.ZodNull>(
  row: CallEndpoint<Request, Response>,
): BridgeEndpoint {
  const { url, response, target: findTarget = requireExt, method, guard, args, shape, isDetached } = row;
  return createEndpoint(row, async (payload) => {
    const target = await findTarget(payload);
    const operation = findOperation(target, method, guard);
    if (isDetached) {
      void runDetached(url, () => operation(...(args?.(payload) ?? [])));
      return answer();
    }
    let result: unknown;
    try {
      result = await operation(...(args?.(payload) ?? []));
    } catch (error) {
      throw row.mapError ? row.mapError(error, target) : error;
    }
    if (!response) return answer();
    return answer(shape ? shape(result, payload) : result);
  });
}

async function runDetached(url: string, operation: () => unknown): Promise<void> {
  try {
    await operation();
  } catch (error) {
    logger.error('failed after its answer', url, maskedFailure(error));
  }
}

export function workEndpoint<Request extends z.ZodType = z.ZodVoid, Response extends z.ZodType = z.ZodNull>(
  work: WorkEndpoint<Request, Response>,
): BridgeEndpoint {
  return createEndpoint(work, async (payload) => answer(await work.run(payload)));
}

const jobSteps = {
  prepares: whilePreparing,
  sends: whileSending,
  frames: whileFraming,
  'ends frame': endFrame,
  'ends upload': endUpload,
  'ends job': endJob,
};
const plainly = <T>(work: () => T): T => work();

function createEndpoint<Request extends z.ZodType, Response extends z.ZodType>(
  declaration: Declaration<Request, Response>,
  handler: (payload: z.output<Request>) => Promise<HandlerResult>,
): BridgeEndpoint {
  const { url, description, throws, timeoutMs, request = z.void(), response = z.null(), job } = declaration;
  const follow = job ? jobSteps[job] : plainly;
  const { begins = job === 'sends' || job === 'frames' } = declaration;
  return {
    url,
    description,
    throws,
    timeoutMs,
    request,
    response,
    async handler(payload) {
      const isBeginning = typeof begins === 'function' ? begins(payload as z.output<Request>) : begins;
      if (isBeginning) assertNotHeld(payload);
      return follow(() => handler(payload as z.output<Request>), { payload, models: declaration.models });
    },
  };
}

/** Makes endpoints of one model. Others have operations of the same names, which take or do something else. */
export const endpointOf =
  (extId: string): typeof callEndpoint =>
  (row) => {
    const target = () => {
      const ext = requireExt();
      if (ext.id !== extId) failAsMissing(row.method);
      return ext;
    };
    return callEndpoint({ target, models: [extId], ...row });
  };

type Operation = (...args: unknown[]) => unknown;

function failAsMissing(method: string): never {
  throw new BusinessError('METHOD_NOT_AVAILABLE', `${method} is not available on current ext`);
}

function findOperation(target: object, path: string, guard?: 'optional' | 'none'): Operation {
  if (!guard) return assertExtMethod(target, path);
  const missing = () => {
    if (guard === 'none') throw new TypeError(`${path} is not a function`);
  };
  return findMethod(target, path) ?? missing;
}

/** The method at a dotted path below the target, bound to its owner. */
export function assertExtMethod(target: object, path: string): Operation {
  const method = findMethod(target, path);
  return method ?? failAsMissing(path);
}

/** The target of calls to one service of the active extension. */
export function extMember(name: string): () => object {
  return () => {
    const service = (requireExt() as unknown as Record<string, unknown>)[name];
    if (service && typeof service === 'object') return service;
    throw new BusinessError('METHOD_NOT_AVAILABLE', `${name} is not available on current ext`);
  };
}
