/** How a step of a print's way to the printer has ended; 0 is a success. */
export interface RunResult {
  code: 0 | -1;
  msg: string;
  /** After a file was sent: how much of the print the printer has now, in percent. */
  data?: number;
}

export const failed = (msg: string): RunResult => ({ code: -1, msg });
export const SUCCESS: RunResult = { code: 0, msg: '' };
export const CANCELLED = failed('CANCEL');
