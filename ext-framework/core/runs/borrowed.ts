/**
 * A state of a machine that a run changes for its own duration, such as a mode, a light or an alarm. The line of machines
 * describes each state once, so that it can also be restored after a restart of the app.
 */
export interface Borrowed<T = unknown> {
  readonly name: string;
  /** The value to restore: read from the machine, or its value at rest. */
  former(): T | Promise<T>;
  /** Throws when the machine refuses. */
  write(value: T): Promise<unknown>;
  /**
   * The present value, or undefined when the machine doesn't tell. If somebody has changed the value during the run, it
   * isn't restored.
   */
  current?(): T | undefined | Promise<T | undefined>;
  /** For settings: right after a change the machine may still report the former value. Writing it once more does no harm. */
  readonly isToldLate?: boolean;
  /** Restored whatever the machine is doing, and even if it doesn't answer questions. */
  readonly isUrgent?: boolean;
  /**
   * In this state the machine is dangerous for people near it. So the app connects to the machine by itself to restore it.
   */
  readonly isDangerous?: boolean;
  /** Whether the machine does something now for which it needs the state. By default that is a job. */
  isNeeded?(): boolean;
  /**
   * The value must not change during a job. So it isn't restored while the state is needed, not even at the end of the run.
   */
  readonly isFixedInJobs?: boolean;
  /**
   * For a mode: the longest time that a run takes, in ms. After that, the mode may have been started again by another phone.
   */
  readonly longestMs?: number;
}

/** Hides the type of the value where only the name matters. */
export const borrowed = <T>(state: Borrowed<T>): Borrowed<T> => state;
