import type { BridgeUiHandler } from '@/common/business-error';
import type { HandlerResult } from './registry';

export const SUCCESS_CODE = 'SUCCESS';

export const ProtocolErrorCode = {
  ROUTE_NOT_FOUND: 'ROUTE_NOT_FOUND',
  INVALID_PAYLOAD: 'INVALID_PAYLOAD',
} as const;

export interface ValidationIssue {
  /** The path from the payload's root to the invalid value. */
  path: (string | number)[];
  code: string;
  message: string;
  expected?: string;
  received?: string;
}

/** The answer to every call, sent as JSON text. */
export interface BridgeEnvelope {
  code: string;
  msg: string;
  data: unknown;
  details?: { issues: ValidationIssue[] };
  handlers?: BridgeUiHandler[];
}

// The native side relies on the order of the members; JSON leaves out those that are undefined.

export function successEnvelope({ data = null, handlers }: HandlerResult = {}): string {
  return JSON.stringify({ code: SUCCESS_CODE, msg: '', data, handlers: nonEmpty(handlers) });
}

export function failureEnvelope(
  code: string,
  msg: string,
  { issues, handlers }: { issues?: ValidationIssue[]; handlers?: BridgeUiHandler[] } = {},
): string {
  return JSON.stringify({
    code,
    msg,
    data: null,
    details: issues && { issues },
    handlers: nonEmpty(handlers),
  });
}

function nonEmpty<T>(list: T[] | undefined): T[] | undefined {
  return list?.length ? list : undefined;
}
