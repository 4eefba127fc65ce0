import type { JobDataParser } from '@/gcode/job/data-parser';
import type { ElementGroup } from '@/gcode/job/types';
import type { FileHelper } from '../../contract/file-service';

/** The names of a job's files, in its own folder as in "task/". */
export const JobFile = {
  program: 'gcode.txt',
  frame: 'border.txt',
  preview: 'preview.png',
  /** What some machines are sent in place of the bare program. */
  package: 'orvel.xf',
} as const;

/** Beside them: the design that the job was made of, or null. */
export const DESIGN = 'design.json';

export const NO_PROGRAM = 'There is no program to send.';

/** A full phone may leave it empty. The order behind it could burn what the machine still has of another job. */
export async function readPackage(files: Pick<FileHelper, 'readBlob'>, path: string): Promise<Blob> {
  const data = await files.readBlob(path);
  if (!data.size) throw new Error(NO_PROGRAM);
  return data;
}

/** What is asked of a job once its program is made. The elements themselves may take much memory. */
export interface JobDesign {
  processMode: string;
  /** A `WorkingType`. */
  workingType?: number;
  /** Of the machine, as the program has it. */
  calibration?: string;
  /** How far its reliefs lead the head down, in mm. */
  descent?: number;
  /** Of the program, in bytes. */
  programSize?: number;
  /** Of the material, in mm, where the design has it. */
  focalLen?: number;
  /** By the phone's clock. */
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

/** A job that was made of one design for one machine. Nobody changes it: another design is another job. */
export interface PreparedJob {
  /** Belongs to the job alone; relative to the app data folder, with a slash at its end. */
  readonly folder: string;
  /** Absent for a program that was made elsewhere. */
  readonly design?: JobDesign;
  /** The stamp of what the native side had written, of which this is a copy. */
  readonly written?: string;
}
