import type { SabloMaxDevice } from '../device/sablo-max-device';
import { jobFiles } from './job-files';
import { packagePath } from './job-package';

const PREVIEW_SCALE = 10;
/** The reasons for which the phone refuses a file's name. */
const NAME_FAULTS = ['name_too_long', 'special_characters'];

/** Hands the job package out over the phone's share sheet, instead of sending it to the machine. */
export async function exportJob(ext: SabloMaxDevice): Promise<void> {
  try {
    await ext.programs.prepare(async () => {
      const program = await ext.gcodeBuilder.processGcode({ isExportGcode: true });
      if (program?.code !== 0) throw new Error('The program could not be made.', { cause: program });
      await ext.gcodeBuilder.walkBorderGcode();
    });
    const job = ext.programs.prepared!;
    const [estimate] = await Promise.all([
      ext.processor.estimatedTime(),
      ext.getProcessPreviewShot(PREVIEW_SCALE),
    ]);
    await ext.processor.createTarFile(estimate, job);
    if (!ext.isMobile) return;
    const answer = await jobFiles(ext).shareFile(packagePath(ext, job));
    ext.logInfo('shareFile', answer);
  } catch (error) {
    if (error === 'CANCEL') return;
    ext.logError('exportXf', error);
    const reason = String(error);
    const isNameFault = NAME_FAULTS.includes(reason);
    ext.showMsgToast({
      msg: isNameFault ? `device.lr320.${reason}` : 'device.setting.export_fail',
      icon: 'error',
    });
  }
}
