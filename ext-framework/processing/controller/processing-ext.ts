import type { DeviceExtBase } from '../../core/base/device-ext-base';

/** Sends the request to the machine. */
export type MachineRequest = () => Promise<unknown>;

/**
 * A request after the model's checks. `onAllowed` gets the request to run, `onRefused` the name of the check that refuses
 * it.
 */
export type GuardedRequest = (
  onAllowed: (request?: MachineRequest) => Promise<unknown>,
  onRefused: (checkName: string) => unknown,
) => Promise<unknown>;

export interface UploadOptions {
  processStartPoint: string;
  /** The task that is repeated. */
  repeated?: string;
  /** Gets a value from 0 to 1. */
  onProgress(progress: number): void;
}

/** After the checks, the request makes a task of the prepared job and sends it. */
export type PageUpload = (
  ...args: [...Parameters<GuardedRequest>, options: UploadOptions]
) => Promise<unknown>;

/** What processing a job needs of a model, besides what all extensions have. */
export interface JobMachine {
  /** Missing for printers, which send their prints in another way. */
  uploadGCode?: PageUpload;
  /** For machines whose paused job can only be continued by the machine's own button. Runs the checks before that. */
  restartProcessing?: GuardedRequest;
  checkProcessing?(): Promise<unknown>;
  /** The names of the files that a print has instead of a program. */
  readonly printFiles?: readonly string[];
  /** Throws if the machine has another head, or material of another height, than when the task was sent. */
  assertSameParts?(taskId: string): Promise<void>;
  changeWalkBorderModal?(isVisible: boolean): void;

  /** The machine is measuring, so its reports are not about a job. */
  readonly measuring?: boolean;
  /** The size of the program that was sent. */
  readonly gcodeSize?: number;
  /** Ends the upload mode of the machine. */
  afterWriteFile?(isDone: boolean, isFailed: boolean): Promise<unknown>;
  filterByMode?(elements: Record<string, unknown>[], mode: string): Record<string, unknown>[] | undefined;
  /** The position of the rotary attachment's axis that the user has set. A number is the x coordinate. */
  readonly centralAxis?: { readonly centralAxisPosition?: number | { startX: number; startY: number } };
  readonly snResourcePath?: { readonly previewPath: string };
  readonly md?: { blockWalkBorder?(): boolean };
}

export type ProcessingExt = DeviceExtBase & JobMachine;
