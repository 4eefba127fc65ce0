import type * as z from 'zod';
import type { BridgeUiHandler, CheckKey } from '@/common/business-error';

export interface HandlerResult {
  data?: unknown;
  handlers?: BridgeUiHandler[];
}

/** Handlers answer with a promise, nothing or a value; whatever they throw becomes a failure envelope. */
export type BridgeHandler = (payload: unknown) => Promise<HandlerResult | undefined>;

/** One call that the native side may make. */
export interface BridgeEndpoint<
  Request extends z.ZodType = z.ZodType,
  Response extends z.ZodType = z.ZodType,
> {
  url: string;
  /** For the native side's developers. */
  description: string;
  /** Pre-checks that may refuse the call; nothing enforces the list. */
  throws?: CheckKey[];
  /** How long the native caller waits; the page never cuts a call short. */
  timeoutMs?: number;
  request: Request;
  /** A mismatch is logged, the answer goes out all the same. */
  response: Response;
  handler(payload: z.output<Request>): Promise<HandlerResult | undefined>;
}

export const handlerRegistry = new Map<string, BridgeHandler>();
export const endpointRegistry = new Map<string, BridgeEndpoint>();

/** Adds a route without schemas. */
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
