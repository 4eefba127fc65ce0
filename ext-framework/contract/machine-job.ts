import type { Ref } from 'vue';
import type { ProcessingStateSnapshot } from './processing-state';

/**
 * The jobs of one machine. Whoever starts, holds or ends one does it here, from whatever page or screen; what the
 * machine has not confirmed fails.
 */
export interface MachineJob {
  readonly state: Readonly<ProcessingStateSnapshot>;
  /** The machine has left a command unanswered: what is known of the job is the last that was heard. */
  readonly isMachineSilent: Readonly<Ref<boolean>>;
  /** When the machine was heard last, a job waited there for its button: also behind a lost link, which the state tells then. */
  readonly isWaiting?: boolean;
  /** Calls the listener at once and at every change; returns the function that removes it. */
  onStateChange(listener: (state: ProcessingStateSnapshot) => void): () => void;
  /** Whether it has the task beside the one that its state names. Only printers have a queue. */
  hasTask?(taskId: string): boolean;
  /** Starts the task that the caller shows, or goes on with it. Fails when the machine has another one by now. */
  start(taskId?: string): Promise<unknown>;
  pause(taskId?: string): Promise<unknown>;
  /** Withdraws what is being checked, made or sent, then stops the machine. */
  cancel(taskId?: string): Promise<unknown>;
  /** The same for the last upload of this app alone: nobody else's job ends. */
  cancelUpload(): Promise<unknown>;
  /** The user leaves the machine: what it does not have yet does not reach it any more. Its own job goes on. */
  abandon(): void;
  /** Settles when the machine can't go on any more with what was cancelled; nothing where it can't anyway. */
  whenRestOver?(): Promise<unknown> | undefined;
  /** The user has gone: what he has ordered or taken back does not reach the machine any more. */
  forget(): void;
}

/** The frame of one machine: the outline of a job, traced before the job itself. */
export interface MachineFrame {
  /** The machine is at a frame, or has been sent one. */
  readonly isRunning: boolean;
  /** It was not seen to end, though the machine tells of something else by now. */
  readonly mayRun: boolean;
  start(program: string): Promise<unknown>;
  /** Frames another outline from now on. */
  replace(program: string): Promise<unknown>;
  /** Ends the frame that runs, for another one that has been ordered already. */
  makeRoom(): Promise<unknown>;
  /** Withdraws what is being checked, made or sent, then ends the frame on the machine. */
  end(): Promise<unknown>;
  /** The user has turned to another machine. What is no frame goes on. */
  abandon(): Promise<unknown>;
}
