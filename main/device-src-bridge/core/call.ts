import * as z from 'zod';
import { BusinessError, type CheckKey } from '@/common/business-error';
import { createTaggedLogger } from '@/common/log';
import { findMethod, requireExt } from './device-access';
import { maskedFailure } from './errors';
import { assertNotHeld } from './held-calls';
import { answer, type BridgeEndpoint, type HandlerResult } from './registry';
import { endFrame, endJob, endUpload, whileFraming, whilePreparing, whileSending } from './sent-jobs';

const logger = createTaggedLogger('[BridgeRpc]');

/** The facts about an endpoint that the native side knows. */
interface Declaration<Request extends z.ZodType, Response extends z.ZodType> {
  url: string;
  description: string;
  throws?: CheckKey[];
  timeoutMs?: number;
  /** The payload. Without a schema the endpoint takes none. */
  request?: Request;
  /** The answer. Without a schema it is null, whatever the method returns. */
  response?: Response;
  /** What the call does for a job of the active machine. */
  job?: keyof typeof jobSteps;
  /**
   * Whether the call makes a machine burn, print, heat or move, or delete or install something. For calls that send a job or
   * a frame this is the default. For some calls it depends on the payload.
   */
  begins?: boolean | ((payload: z.output<Request>) => boolean);
  /** The models whose own screens make the call; without them, any model's. */
  models?: readonly string[];
}

/**
 * An endpoint that only forwards a call: it finds the target, checks that the method exists, calls it and shapes the answer.
 */
export interface CallEndpoint<Request extends z.ZodType, Response extends z.ZodType>
  extends Declaration<Request, Response> {
  /** By default the active extension. */
  target?(payload: z.output<Request>): object | Promise<object>;
  /** The method's name, or a dotted path from the target ("apis.enterLowPower"). */
  method: string;
  args?(payload: z.output<Request>): unknown[];
  /** Without it the method's result is the answer. */
  shape?(result: unknown, payload: z.output<Request>): z.input<Response>;

  /**
   * What happens if the method is missing. By default the call fails with "METHOD_NOT_AVAILABLE". With "optional" it does
   * nothing, with "none" it fails with a type error.
   */
  guard?: 'optional' | 'none';
  /** Replaces the error that the method has thrown. */
  mapError?(error: unknown, target: object): unknown;
  /** Answers without waiting for the method, whose failure is only logged. */
  isDetached?: boolean;
}

/** An endpoint with code of its own. */
export interface WorkEndpoint<Request extends z.ZodType, Response extends z.ZodType>
  extends Declaration<Request, Response> {
  run(payload: z.output<Request>): z.input<Response> | Promise<z.input<Response>>;
}

/** Creates an endpoint from one row of a table. */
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

/** Creates endpoints for one model only. Other models have methods of the same names that take or do something else. */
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

/** For calls to one service of the active extension. */
export function extMember(name: string): () => object {
  return () => {
    const service = (requireExt() as unknown as Record<string, unknown>)[name];
    if (service && typeof service === 'object') return service;
    throw new BusinessError('METHOD_NOT_AVAILABLE', `${name} is not available on current ext`);
  };
}
