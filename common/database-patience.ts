import { TimeoutError, withTimeout } from './timing';

/** Long for a database, short for somebody beside a machine. */
const LIMIT_MS = 3000;
const SILENT_LIMIT_MS = 50;

/**
 * Waits for a database of the browser or the phone. On some phones it may stay silent, and neither a job nor a connection
 * may wait for its record then: after the first limit nobody waits any more until it answers. What it was asked for it may
 * still do.
 */
export class DatabasePatience {
  private isSilent = false;

  async wait<T>(request: () => Promise<T>): Promise<T> {
    const answered = () => {
      this.isSilent = false;
    };
    const answer = request();
    answer.then(answered, answered);
    try {
      return await withTimeout(answer, this.isSilent ? SILENT_LIMIT_MS : LIMIT_MS);
    } catch (error) {
      this.isSilent = error instanceof TimeoutError;
      throw error;
    }
  }
}
