import type { DeviceExtBase } from '../../core/base/device-ext-base';

/** Sends the request to the machine. */
export type MachineRequest = () => Promise<unknown>;

/**
 * A request behind the model's checks: `onAllowed` gets the request to run, `onRefused` the name of the check
 * that refuses it.
 */
export type GuardedRequest = (
  onAllowed: (request?: MachineRequest) => Promise<unknown>,
  onRefused: (checkName: string) => unknown,
) => Promise<unknown>;

export interface UploadOptions {
  processStartPoint: string;
  /** The task that is run once more. */
  repeated?: string;
  /** A fraction. */
  onProgress(progress: number): void;
}

/** Behind the checks, the request makes the prepared job a task of its own and sends it. */
export type PageUpload = (
  ...args: [...Parameters<GuardedRequest>, options: UploadOptions]
) => Promise<unknown>;

/** What the processing of jobs needs of a model, beyond what the base of all extensions has. */
export interface JobMachine {
  /** Printers have their own way to print. */
  uploadGCode?: PageUpload;
  /** For machines whose paused job goes on by their own button alone: what stands in its way. */
  restartProcessing?: GuardedRequest;
  checkProcessing?(): Promise<unknown>;
  /** The names of the files that a print has in place of a program. */
  readonly printFiles?: readonly string[];
  /** Fails where the machine bears another head, or material of another height, than when the task was sent. */
  assertSameParts?(taskId: string): Promise<void>;
  changeWalkBorderModal?(isVisible: boolean): void;

  /** The machine is measuring: what it reports is no job. */
  readonly measuring?: boolean;
  /** The size of the program that was sent. */
  readonly gcodeSize?: number;
  /** Takes the machine out of its upload mode. */
  afterWriteFile?(isDone: boolean, isFailed: boolean): Promise<unknown>;
  filterByMode?(elements: Record<string, unknown>[], mode: string): Record<string, unknown>[] | undefined;
  /** Where the user has put the axis of a rotary attachment; a number is its x. */
  readonly centralAxis?: { readonly centralAxisPosition?: number | { startX: number; startY: number } };
  readonly snResourcePath?: { readonly previewPath: string };
  readonly md?: { blockWalkBorder?(): boolean };
}

export type ProcessingExt = DeviceExtBase & JobMachine;
