import { laserProcessingTypes, type ProcessingType } from '@/ext-framework/contract/processing';
import { raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { showNativeWarning } from '@/ext-framework/core/messages/native-warning';
import { isAheadOfClock } from '@/ext-framework/processing/job/fixed-files';
import { JobFile as CommonFile } from '@/ext-framework/processing/job/prepared-job';
import type { Cm420Ext } from '../device/cm420-ext';
import { headOf, isInkjetHead, isLaserHead } from '../heads';

/** The native editor writes two files for a print: what the inkjet head gets, and a text for the estimate. */
export const JobFile = {
  program: CommonFile.program,
  print: 'print_gcode.zip',
  printText: 'print_gcode.txt',
} as const;

export const printFiles: readonly string[] = [JobFile.print, JobFile.printText];

/** The files of a job for the head that sits in the machine, the program first. */
export const jobFilesOf = (ext: Cm420Ext): readonly string[] =>
  isInkjetHead(headOf(ext).type) ? printFiles : [JobFile.program];

const inkTypes: readonly string[] = ['INK_PRINT'] satisfies ProcessingType[];
const laserTypes: readonly string[] = laserProcessingTypes;

/**
 * Refuses a job that was made for another head: otherwise the machine would get an old design that was left for this one.
 */
export async function assertJobForHead(ext: Cm420Ext): Promise<void> {
  const { type: head } = headOf(ext);
  const { taskProcessingTypes: types } = ext;
  const isAllOf = (kind: readonly string[]) => types.length > 0 && types.every((type) => kind.includes(type));
  if (isLaserHead(head) && isAllOf(inkTypes))
    raiseCommonError({ code: 'CM420_INSTALL_PRINTER_HEAD', msg: 'the job is a print' });
  if (isLaserHead(head) && (await ext.head.program.isForAnother(head))) {
    // The phone's own text would only ask the user to put in a head.
    showNativeWarning(ext, 'device.cm420.otherProcessHead');
    refuseOtherHead();
  }
  if (isInkjetHead(head) && isAllOf(laserTypes) && !(await isPrintLatest(ext)))
    raiseCommonError({ code: 'CM420_INSTALL_PROCESS_HEAD', msg: 'the job is for a laser' });
}

/** Refuses a job that would be burnt with the wrong power. */
export function refuseOtherHead(): never {
  return raiseCommonError({ code: 'CM420_INSTALL_PROCESS_HEAD', msg: 'the job was made for another head' });
}

/** Whether a print is the latest job. The processing types don't tell: they may still be those of the job before it. */
async function isPrintLatest({ fileHelper }: Cm420Ext): Promise<boolean> {
  const timeOf = async (name: string) => (await fileHelper.statFile(`task/${name}`))?.mtimeMs ?? 0;
  const [print, program] = [await timeOf(JobFile.print), await timeOf(JobFile.program)];
  const wasSetBackBetween = isAheadOfClock(program) !== isAheadOfClock(print);
  return wasSetBackBetween ? isAheadOfClock(program) : print >= program;
}
