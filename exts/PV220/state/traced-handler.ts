import { logPushBranch, logPushHandler } from '../push/trace';
import type { PushData, UvPrinter } from '../uv-printer';

/** The way that a handler has taken, and what led it there. */
export interface Branch {
  branch: string;
  [detail: string]: unknown;
}

/** A handler that leaves in the log what it was told, and what it has made of it. */
export const tracedHandler =
  <Data = PushData>(name: string, take: (ext: UvPrinter, data: Data) => Branch) =>
  (ext: UvPrinter, data: Data): void => {
    logPushHandler(ext, name, data);
    logPushBranch(ext, name, take(ext, data));
  };
