import { logPushBranch, logPushHandler } from '../push/trace';
import type { PushData, UvPrinter } from '../uv-printer';

/** Which way a handler has taken, and why. */
export interface Branch {
  branch: string;
  [detail: string]: unknown;
}

/** A handler that logs what it was told, and what it has made of that. */
export const tracedHandler =
  <Data = PushData>(name: string, take: (ext: UvPrinter, data: Data) => Branch) =>
  (ext: UvPrinter, data: Data): void => {
    logPushHandler(ext, name, data);
    logPushBranch(ext, name, take(ext, data));
  };
