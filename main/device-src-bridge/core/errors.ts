import { type BridgeUiHandler, BusinessError, isBusinessError, TOAST_TYPES } from '@/common/business-error';
import { failureRecord } from '@/common/failure-text';
import { maskedJson } from '@/common/masked-json';
import type { Ext } from '@/ext-framework/contract/ext';
import { isOrderWithdrawn } from '@/ext-framework/contract/orders';

/** The user has cancelled the call himself, so nothing has failed. */
export const CANCELLED = 'CANCELLED';

type Toast = BridgeUiHandler['data'];

/** The fields in which extensions tell why they refused an action. */
interface Refusal {
  code?: unknown;
  key?: unknown;
  message?: unknown;
  toast?: unknown;
}

function extractToast(value: unknown): Toast | undefined {
  const { text, type } = (value ?? {}) as Partial<Toast>;
  if (typeof text !== 'string' || !text) return undefined;
  return { text, type: TOAST_TYPES.find((known) => known === type) ?? 'warning' };
}

function pickBusinessCode({ key, code }: Refusal): string {
  if (typeof key === 'string' && key) return key;
  if (typeof code === 'number') return String(code);
  return typeof code === 'string' && code ? code : 'BIZ_ERROR';
}

/** Turns the records with which extensions refuse an action into a `BusinessError`. Returns anything else unchanged. */
export function normalizeBridgeError(thrown: unknown): unknown {
  if (isOrderWithdrawn(thrown)) return new BusinessError(CANCELLED, thrown.message);
  if (isBusinessError(thrown) || !thrown || typeof thrown !== 'object') return thrown;
  if (thrown instanceof Error && !('key' in thrown) && !('toast' in thrown)) return thrown;

  const refusal: Refusal = thrown;
  const { key, code } = refusal;
  const message = typeof refusal.message === 'string' ? refusal.message : '';
  const isCoded = typeof key === 'string' || (code !== undefined && code !== null);
  let toast = extractToast(refusal.toast);
  if (!toast && (!message || !isCoded)) return thrown;

  if (!toast && typeof key === 'string' && key) toast = { text: message, type: 'warning' };
  const handlers: BridgeUiHandler[] | undefined = toast && [{ type: 'toast', data: toast }];
  return new BusinessError(pickBusinessCode(refusal), message || toast?.text || '', handlers);
}

/**
 * The code by which the native screens find their text for a check that has refused. Extensions throw the name of the
 * check, or a record that contains it.
 */
export function checkCodeOf(ext: Pick<Ext, 'resolveCheckCode'>, error: unknown): string | undefined {
  const check = typeof error === 'string' ? error : (error as Refusal | undefined)?.key;
  return typeof check === 'string' ? ext.resolveCheckCode(check) : undefined;
}

/** The message that the native side gets for an error without a code. */
export function bridgeErrorText(thrown: unknown): string {
  return thrown instanceof Error ? thrown.message : failureRecord(thrown);
}

/** The text of an error for the log, without the credentials that some errors contain in their requests. */
export function maskedFailure(thrown: unknown): string {
  return thrown instanceof Error ? (thrown.stack ?? thrown.message) : maskedJson(thrown);
}
