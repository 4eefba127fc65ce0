import type { ProcessingType } from '@/ext-framework/contract/processing';
import { raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { JobFile as CommonFile } from '@/ext-framework/processing/job/prepared-job';
import type { Cm420Ext } from '../device/cm420-ext';
import { headOf, isInkjetHead, isLaserHead } from '../heads';

/** The native editor writes those of a print: what the inkjet head is sent, and its text for the estimate. */
export const JobFile = {
  program: CommonFile.program,
  print: 'print_gcode.zip',
  printText: 'print_gcode.txt',
} as const;

/** The files of a job for the head that the machine bears, the program first. */
export const jobFilesOf = (ext: Cm420Ext): readonly string[] =>
  isInkjetHead(headOf(ext).type) ? [JobFile.print, JobFile.printText] : [JobFile.program];

const INK: ProcessingType = 'INK_PRINT';

/** With a laser in the holder, the program that is left of an earlier design would be burnt in place of a print. */
export function assertNoPrintForLaser(ext: Cm420Ext): void {
  const { taskProcessingTypes: types } = ext;
  if (isLaserHead(headOf(ext).type) && types.length > 0 && types.every((type) => type === INK))
    raiseCommonError({ code: 'CM420_INSTALL_PRINTER_HEAD', msg: 'the job is a print' });
}
