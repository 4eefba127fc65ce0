import { TimeoutError, withTimeout } from './timing';

/** This is long for a database, but short for a user who waits at a machine. */
const LIMIT_MS = 3000;
const SILENT_LIMIT_MS = 50;

/**
 * Limits the time for requests to a database of the browser or the phone. On some phones a database may never answer, and no
 * job or connection may wait for it. After the first time-out the limit is very short, until the database answers again. A
 * request that was given up may still be carried out.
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
