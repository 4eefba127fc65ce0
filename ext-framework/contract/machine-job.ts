import type { Ref } from 'vue';
import type { ProcessingStateSnapshot } from './processing-state';

/**
 * The jobs of one machine. Every page and native screen starts, pauses and cancels them here. A command fails unless the
 * machine has confirmed it.
 */
export interface MachineJob {
  readonly state: Readonly<ProcessingStateSnapshot>;
  /** The machine has not answered a command, so `state` may be out of date. */
  readonly isMachineSilent: Readonly<Ref<boolean>>;
  /** By its last report the machine has a job that waits for its button. Unlike `state`, this outlasts a lost link. */
  readonly isWaiting?: boolean;
  /** By its last report the machine works on a job. Unlike `state`, this outlasts a lost link. */
  readonly isWorking?: boolean;
  /** Calls the listener at once and at every change; returns the function that removes it. */
  onStateChange(listener: (state: ProcessingStateSnapshot) => void): () => void;
  /** Whether the machine has this task beside the one in `state`. Only printers have a queue. */
  hasTask?(taskId: string): boolean;
  /** Starts the task that the caller shows, or goes on with it. Fails when the machine has another one by now. */
  start(taskId?: string): Promise<unknown>;
  pause(taskId?: string): Promise<unknown>;
  /** Withdraws a job that is being checked, made or sent, then stops the machine. */
  cancel(taskId?: string): Promise<unknown>;
  /** Cancels only the last upload of this app. The job of another phone goes on. */
  cancelUpload(): Promise<unknown>;
  /** The user leaves the machine: a job that has not reached it yet is no longer sent. One that it has goes on. */
  abandon(): void;
  /** Settles when the machine can no longer go on with a cancelled job. Undefined when it can't anyway. */
  whenRestOver?(): Promise<unknown> | undefined;
  /** The user has signed out: what he has ordered or cancelled no longer reaches the machine. */
  forget(): void;
}

/** The frame of one machine: the outline of a job, traced before the job itself. */
export interface MachineFrame {
  /** The machine is at a frame, or has been sent one. */
  readonly isRunning: boolean;
  /** Nobody has seen the last frame end: it may still run, though the machine reports something else. */
  readonly mayRun: boolean;
  start(program: string): Promise<unknown>;
  /** Frames another outline from now on. */
  replace(program: string): Promise<unknown>;
  /** Ends the running frame to make room for another one that has already been ordered. */
  makeRoom(): Promise<unknown>;
  /** Withdraws what is being checked, made or sent, then ends the frame on the machine. */
  end(): Promise<unknown>;
  /** The user has turned to another machine. Ends a frame, but nothing else. */
  abandon(): Promise<unknown>;
}
