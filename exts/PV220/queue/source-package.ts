import { failureRecord } from '@/common/failure-text';
import type { Logger } from '@/common/log';
import { assertDone, writeWhole } from '@/common/whole-file';
import { filesOf, nativeProcessing, type PrinterFiles } from '../../printer-core/phone';
import { readZipPath } from '../../printer-core/rip-transfer';
import { uvFiles } from '../model/files';
import { removeFlatPictures } from './flat-pictures';
import type { PrintParameters } from './interrupted-job';
import type { PrintingPrinter } from './printing-parts';
import { taskFolder } from './task-folders';

interface Source {
  taskId: string;
  /** The folder of the source, for a task that is not made from the prepared job. */
  recorded?: string;
  logger: Logger;
}

/** Keeps a copy of the task's source, so that the task can go on after a power loss. Answers the path of the package. */
export async function packSource(ext: PrintingPrinter, source: Source): Promise<string> {
  const { taskId, recorded, logger } = source;
  const files = filesOf(ext);
  const workDir = taskFolder(ext, 'task', taskId);
  const snapshot = taskFolder(ext, 'resume', taskId);
  const sourceDir = recorded ? `${workDir}/source` : ext.previewPath;
  const [from, to] = recorded ? [recorded, sourceDir] : [sourceDir, snapshot];
  let removed: string[] = [];
  if (!recorded) ext.taskQueue.sources.put({ id: taskId });
  try {
    await files.removeSync(to).catch(() => undefined);
    // After a power loss, half a copy would be printed.
    await writeWhole(files, to, () => copyJob(files, from, to));
    const flat = await removeFlatPictures(files, sourceDir);
    if (!recorded) removed = flat;
  } catch (error) {
    logger.error('[PV220断电续打]', 'phase:snapshotResumeSource', 'step:failed', failureRecord(error));
    if (recorded) throw error;
  }
  try {
    return await pack(ext, { taskId, workDir, sourceDir, logger });
  } finally {
    // The same design may be printed once more, so the removed pictures are put back.
    for (const name of removed) {
      const back = files.copy(`${snapshot}/${name}`, `${sourceDir}/${name}`);
      await back.catch((error) => logger.warn('phase:snapshotResumeSource', name, failureRecord(error)));
    }
  }
}

/**
 * A job without its parameters counts as missing. So these are copied last, as the app may end before everything is there.
 */
async function copyJob(files: PrinterFiles, from: string, to: string): Promise<void> {
  const names = (await files.readdirSync(from)).map((path) => path.split('/').filter(Boolean).at(-1)!);
  const others = names.filter((name) => name !== uvFiles.prnParam);
  for (const name of [...others, uvFiles.prnParam])
    assertDone(await files.copy(`${from}/${name}`, `${to}/${name}`));
}

interface Package {
  taskId: string;
  workDir: string;
  sourceDir: string;
  logger: Logger;
}

async function pack(ext: PrintingPrinter, { logger, ...folders }: Package): Promise<string> {
  const native = nativeProcessing();
  if (!native.prepareRipSourceZip) {
    throw new Error('[下位机RIP] window.QoApi.kwsProcessingService.prepareRipSourceZip not available');
  }
  const parameters = `${folders.sourceDir}/${uvFiles.prnParam}`;
  const { public: common } = await filesOf(ext).read2JSON<PrintParameters>(parameters);
  const iccOptional = String(common.optionalIccFileName ?? (await ext.processing.resolveIccName()));
  const manifest = { iccBase: uvFiles.baseProfile, iccOptional };
  const answer = await native.prepareRipSourceZip({ ...folders, manifest });
  const zipPath = readZipPath(answer, logger);
  if (!zipPath) {
    throw new Error(`[下位机RIP] prepareRipSourceZip returned no zipPath: ${JSON.stringify(answer)}`);
  }
  logger.log('phase:uploadRipSource', 'step:prepareZip.done', zipPath);
  return zipPath;
}
