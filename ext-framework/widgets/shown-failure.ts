import { escapeHtml } from '@/common/escape-html';
import { translate } from './translate';

/**
 * The texts of these failures are only for the log. For example, that of a request without an answer contains the request.
 */
const texts: Readonly<Record<string, string>> = {
  timeout: 'device.setting.req_timeout',
  disconnected: 'device.message.device_disconnect_content',
  COMMON_DISCONNECTED: 'device.message.device_disconnect_content',
  COMMON_BUSY: 'device.process.device_is_working',
  ERR_NETWORK: 't7k_app.connection_failed_please',
  ECONNABORTED: 'error_code.network_timeout',
  ERR_BAD_RESPONSE: 'error_code.network_timeout',
};

interface Refusal {
  code?: unknown;
  message?: string;
  toast?: { text?: string };
}

/** Failures with such a code come from the app itself, and their texts are for developers. */
const isNamed = ({ code }: Refusal) => typeof code === 'string' && /^[A-Z][A-Z\d]*_/.test(code);

/** The text for a failure, in messages that take HTML. Some machines refuse with the text of a toast. */
export function shownFailure(failure: unknown): string {
  const refusal: Refusal = typeof failure === 'string' ? { message: failure } : (failure ?? {});
  const known = texts[String(refusal.code)];
  const own = refusal.toast?.text || (!known && !isNamed(refusal) && refusal.message);
  return own ? escapeHtml(String(own)) : translate(known ?? 't7k_app.failed_please_try');
}
