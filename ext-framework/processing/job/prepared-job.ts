import type { JobDataParser } from '@/gcode/job/data-parser';
import type { ElementGroup } from '@/gcode/job/types';
import type { FileHelper } from '../../contract/file-service';

/** The names of a job's files, both in its own folder and in "task/". */
export const JobFile = {
  program: 'gcode.txt',
  frame: 'border.txt',
  preview: 'preview.png',
  /** The package that some machines get instead of the bare program. */
  package: 'orvel.xf',
} as const;

/** In the job's folder: the design from which the job was made, or null. */
export const DESIGN = 'design.json';

export const NO_PROGRAM = 'There is no program to send.';

/**
 * On a full phone the file may be empty. With the next order, the machine could then burn what it still has of another job.
 */
export async function readPackage(files: Pick<FileHelper, 'readBlob'>, path: string): Promise<Blob> {
  const data = await files.readBlob(path);
  if (!data.size) throw new Error(NO_PROGRAM);
  return data;
}

/** The facts about a job that are needed after its program was made. The elements themselves may take much memory. */
export interface JobDesign {
  processMode: string;
  /** A `WorkingType`. */
  workingType?: number;
  /** The calibration of the machine that the program was made with. */
  calibration?: string;
  /** How far the head moves down for reliefs, in mm. */
  descent?: number;
  /** The size of the program in bytes. */
  programSize?: number;
  /** The focal length for the material in mm, if the design has it. */
  focalLen?: number;
  /** The time of the phone's clock when the job was made. */
  madeAt?: number;
  elementsData: readonly Pick<ElementGroup, 'processingParams'>[];
}

export const designOf = ({
  processMode,
  workingType,
  calibration,
  descent,
  programSize,
  focalLen,
  elementsData,
}: JobDataParser): JobDesign => ({
  processMode,
  workingType,
  calibration,
  descent,
  programSize,
  focalLen,
  madeAt: Date.now(),
  elementsData: elementsData.map(({ processingParams }) => ({ processingParams })),
});

/** A job that was made from one design for one machine. It is never changed: another design gives another job. */
export interface PreparedJob {
  /** The folder that only this job uses, relative to the app data folder, with a slash at its end. */
  readonly folder: string;
  /** Missing for a program that was made elsewhere. */
  readonly design?: JobDesign;
  /** If this is a copy of files that the native side has written: their stamp. */
  readonly written?: string;
}

/** By what jobs are told apart. */
export type JobMark = Pick<PreparedJob, 'design' | 'written'>;

export const isSameJob = (one: JobMark, other: JobMark): boolean =>
  one.design === other.design && (!one.written || !other.written || one.written === other.written);
