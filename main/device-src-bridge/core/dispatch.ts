/*
 * Turns one call of the native side into one envelope text. The handler map decides whether the
 * route exists, and the endpoint map whether its payload and answer are checked. A payload that
 * does not fit ends the call before the handler runs, while an answer that does not fit is only
 * logged. Whatever is thrown on the way is sorted into refusals, which keep their own code, and
 * unexpected errors, which share one.
 */
import * as z from 'zod';
import { isBusinessError } from '@/common/business-error';
import { createTaggedLogger } from '@/common/log';
import { isRecord } from '@/common/records';
import { failureEnvelope, ProtocolErrorCode, successEnvelope, type ValidationIssue } from './envelope';
import { bridgeErrorText, maskedFailure, normalizeBridgeError } from './errors';
import { type BridgeEndpoint, endpointRegistry, handlerRegistry } from './registry';

const logger = createTaggedLogger('[BridgeRpc]');

/** Runs one call of the native side and resolves to the JSON text of its envelope; it never rejects. */
export async function dispatch(url: string, payload?: unknown): Promise<string> {
  const handler = handlerRegistry.get(url);
  if (!handler) return failureEnvelope(ProtocolErrorCode.ROUTE_NOT_FOUND, `no handler for url: ${url}`);

  try {
    const endpoint = endpointRegistry.get(url);
    // Routes from `registerHandler` have no schemas, so their handlers get the raw payload. The
    // `await` must stay inside the `try`, or a rejection would escape the `catch`.
    if (!endpoint) return successEnvelope(await handler(payload));

    const request = endpoint.request.safeParse(readPayload(endpoint, payload));
    if (!request.success) return invalidPayload(url, request.error.issues);

    // The handler gets the parsed output, not the raw payload, so the schema's transforms apply:
    // an `snCode` of null arrives as undefined where the schema uses `optionalName`.
    const result = await handler(request.data);
    checkResponse(endpoint, result?.data);
    return successEnvelope(result);
  } catch (thrown) {
    return failed(url, thrown);
  }
}

/** For an endpoint without a payload the native side sends an empty object. */
function readPayload({ request }: BridgeEndpoint, payload: unknown): unknown {
  // A void schema accepts only undefined, so `{}` would be refused. An object with fields is still
  // passed on and fails the check.
  return request instanceof z.ZodVoid && isEmptyObject(payload) ? undefined : payload;
}

function isEmptyObject(value: unknown): boolean {
  return isRecord(value) && Object.keys(value).length === 0;
}

function invalidPayload(url: string, issues: z.core.$ZodIssue[]): string {
  const count = `${issues.length} ${issues.length === 1 ? 'issue' : 'issues'}`;
  return failureEnvelope(ProtocolErrorCode.INVALID_PAYLOAD, `invalid request payload for ${url} (${count})`, {
    issues: issues.map(toIssue),
  });
}

function toIssue(issue: z.core.$ZodIssue): ValidationIssue {
  return {
    path: issue.path as (string | number)[],
    code: issue.code,
    message: issue.message,
    expected: 'expected' in issue ? String(issue.expected) : undefined,
  };
}

function checkResponse({ url, response }: BridgeEndpoint, data: unknown): void {
  // A handler may return nothing, whatever its response schema demands.
  if (data === undefined || data === null) return;
  const check = response.safeParse(data);
  if (!check.success) {
    logger.warn('response schema mismatch (passthrough mode)', url, check.error.issues);
  }
}

function failed(url: string, thrown: unknown): string {
  // Normalizing comes first, as extensions also refuse with plain records: `{ key: 'LID', message:
  // 'Close it' }` becomes a business error with the code LID and a warning toast.
  const error = normalizeBridgeError(thrown);
  if (isBusinessError(error)) {
    return failureEnvelope(error.code, error.message ?? '', { handlers: error.handlers });
  }
  logger.error('uncaught exception in handler', url, maskedFailure(error));
  return failureEnvelope('HANDLER_EXCEPTION', bridgeErrorText(error));
}
