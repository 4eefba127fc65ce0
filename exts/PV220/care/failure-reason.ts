import type { UvPrinter } from '../uv-printer';

/** Answers a finished text, as the native screens show it unchanged. */
export const formatFailureReason = (
  { formatMsg }: Pick<UvPrinter, 'formatMsg'>,
  key: string,
  args?: Record<string, unknown>,
): string => formatMsg(key, args) || key;
