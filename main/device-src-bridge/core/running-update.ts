import { BusinessError } from '@/common/business-error';

/** Converts an extension's refusal of a second firmware update into the error code that the native screens know. */
export function nameRunningUpdate(error: unknown): unknown {
  const { code, message } = (error ?? {}) as { code?: unknown; message?: unknown };
  if (String(code) !== '2' && message !== 'Failed to start upgrade') return error;
  return new BusinessError('FIRMWARE_ALREADY_UPGRADING', 'firmware upgrade already in progress');
}
