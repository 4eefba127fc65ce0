/**
 * A state of a machine that a run changes for its own time, such as its mode, a light or an alarm. The line of machines
 * describes each once, so that it can also be given back by an app that was started anew.
 */
export interface Borrowed<T = unknown> {
  readonly name: string;
  /** What to give back: read from the machine, or its state at rest. */
  former(): T | Promise<T>;
  /** Fails when the machine refuses. */
  write(value: T): Promise<unknown>;
  /**
   * What the machine has now; nothing when it does not tell. What somebody has changed since the run set it is not
   * given back.
   */
  current?(): T | undefined | Promise<T | undefined>;
  /** A setting: right behind a change the machine may still tell what it had before. To write it once more does no harm. */
  readonly isToldLate?: boolean;
  /** Given back whatever the machine is at, and whether or not it answers questions. */
  readonly isUrgent?: boolean;
  /** Nobody should be near the machine as it is then: the app connects it by itself to give it back. */
  readonly isDangerous?: boolean;
  /** Whether the machine is at something that must not lose the state under its hands; by default that is its job. */
  isNeeded?(): boolean;
  /** One job is made with one value: under what needs the state, not even the end of its run changes it. */
  readonly isFixedInJobs?: boolean;
  /** For a mode: no run takes longer, in ms. One that is older may have been begun anew by another phone. */
  readonly longestMs?: number;
}

/** Only the name is asked of a state whose value nobody looks at. */
export const borrowed = <T>(state: Borrowed<T>): Borrowed<T> => state;
