import type { Logger, LogLevel } from '@/common/log';
import { hostPage } from '../../contract/host-page';
import { sanitizeLogPayload } from './log-payload';

const at =
  (level: LogLevel) =>
  (...values: unknown[]): void => {
    try {
      console[level](...values);
      if (level !== 'debug') hostPage.QoApi?.logger.emit(level, buildNativeLogPayload(values, level));
    } catch (error) {
      console.error(['=> write error', error, level, values]);
    }
  };

/** For code without an extension. Writes to the console and, shortened, to the phone's log file. */
export const extLogger: Logger = {
  log: at('log'),
  info: at('info'),
  error: at('error'),
  warn: at('warn'),
  debug: at('debug'),
};

/** If an error doesn't begin with a text, only its first value is written. */
function buildNativeLogPayload(values: unknown[], level: LogLevel): unknown {
  const [first] = values;
  if (level !== 'error' || typeof first === 'string') return sanitizeLogPayload(values);
  const { message, stack, reason } = (first ?? {}) as {
    message?: unknown;
    stack?: unknown;
    reason?: unknown;
  };
  return { message, stack: sanitizeLogPayload(stack), reason };
}
