import type { UvPrinter } from '../uv-printer';

/** The native screens show the text as it comes. */
export const formatFailureReason = (
  { formatMsg }: Pick<UvPrinter, 'formatMsg'>,
  key: string,
  args?: Record<string, unknown>,
): string => formatMsg(key, args) || key;
