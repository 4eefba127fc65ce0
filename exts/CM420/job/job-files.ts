import { JobFile as CommonFile } from '@/ext-framework/processing/job/prepared-job';
import type { Cm420Ext } from '../device/cm420-ext';
import { headOf, isInkjetHead } from '../heads';

/** The native editor writes those of a print: what the inkjet head is sent, and its text for the estimate. */
export const JobFile = {
  program: CommonFile.program,
  print: 'print_gcode.zip',
  printText: 'print_gcode.txt',
} as const;

/** The files of a job for the head that the machine bears, the program first. */
export const jobFilesOf = (ext: Cm420Ext): readonly string[] =>
  isInkjetHead(headOf(ext).type) ? [JobFile.print, JobFile.printText] : [JobFile.program];
