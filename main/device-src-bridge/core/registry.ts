import type * as z from 'zod';
import type { BridgeUiHandler, CheckKey } from '@/common/business-error';

export interface HandlerResult {
  data?: unknown;
  handlers?: BridgeUiHandler[];
}

/** A handler may return a promise, a value or nothing. If it throws, the native side gets a failure envelope. */
export type BridgeHandler = (payload: unknown) => Promise<HandlerResult | undefined>;

/** One call that the native side may make. */
export interface BridgeEndpoint<
  Request extends z.ZodType = z.ZodType,
  Response extends z.ZodType = z.ZodType,
> {
  url: string;
  /** For the native side's developers. */
  description: string;
  /** Checks that may refuse the call. This is only information for the native side. */
  throws?: CheckKey[];
  /** How long the native side waits for the answer. The page itself never ends a call early. */
  timeoutMs?: number;
  request: Request;
  /** If the answer doesn't match, this is logged, but the answer is still sent. */
  response: Response;
  handler(payload: z.output<Request>): Promise<HandlerResult | undefined>;
}

export const handlerRegistry = new Map<string, BridgeHandler>();
export const endpointRegistry = new Map<string, BridgeEndpoint>();

/** Registers a route without schemas. */
export function registerHandler(url: string, handler: BridgeHandler): void {
  if (handlerRegistry.has(url)) {
    throw new Error(`[BridgeRpc] duplicate handler registration for url: ${url}`);
  }
  handlerRegistry.set(url, handler);
}

export function defineEndpoint<Request extends z.ZodType, Response extends z.ZodType>(
  endpoint: BridgeEndpoint<Request, Response>,
): void {
  const { url } = endpoint;
  if (endpointRegistry.has(url)) {
    throw new Error(`[BridgeRpc] duplicate defineEndpoint registration for url: ${url}`);
  }
  endpointRegistry.set(url, endpoint);
  registerHandler(url, (payload) => endpoint.handler(payload as z.output<Request>));
}

/** The success result of a handler. */
export function answer(data: unknown = null, handlers?: BridgeUiHandler[]): HandlerResult {
  return { data, handlers };
}
