import { failureText } from '@/common/failure-text';
import type { Logger } from '@/common/log';
import { askUntilTold } from '@/common/timing';
import { filesOf, type PrinterFiles, printKitOf } from '../../printer-core/phone';
import { uvFiles } from '../model/files';
import type { UvPrinter } from '../uv-printer';
import type { UvElementRecord } from './element-record';
import { assertDtfRipSourceReady, type FilmElement } from './film-checks';
import { untilGivenUp } from './given-up';
import { isFilmMode } from './print-settings';

/** What the phone's kit tells about a print. Unknown fields are passed on. */
export interface WorkDescription {
  /** Seconds. */
  estimateTime?: number;
  totalPdFileNum?: number;
  totalPdFileSize?: number;
  /** 0 for both heads, else the number of the head. */
  headType?: number;
  [field: string]: unknown;
}

interface PreparedJob {
  ext: UvPrinter;
  folder: string;
  logger: Logger;
  uvElements: readonly UvElementRecord[];
  dtfElements: readonly FilmElement[];
  /** The signal of the order that the job is prepared for. */
  ordered?: AbortSignal;
}

/** Has the phone's raster image processor work through the job. */
export async function generatePrnOrPd(
  job: PreparedJob,
  output: string,
): Promise<{ code: number; msg?: string }> {
  const { ext, folder, logger, dtfElements, ordered } = job;
  try {
    if (isFilmMode(ext.currentModeData.mode)) {
      await assertDtfRipSourceReady(dtfElements, { files: filesOf(ext), logger, folder });
    }
  } catch (error) {
    logger.error('DTF/DTG RIP 源产物不完整，已中止本轮 RIP（未调用 native）', error);
    return { code: -1, msg: failureText(error) };
  }
  const work = {
    input: ext.transformPath(folder),
    config: uvFiles.prnParam,
    output: ext.transformPath(output),
  };
  logger.log('generatePrnOrPd.invokeForWorkDes', work);
  try {
    const describing = Promise.resolve(printKitOf(ext).generateUVPrnSync?.(work));
    const answer = (await untilGivenUp(describing, ordered)) as { code?: number; msg?: string };
    if (answer?.code === 0) {
      logger.log('Generate workDes success');
      return { code: 0 };
    }
    logger.error('Generate workDes failed', answer);
    return { code: -1, msg: answer?.msg };
  } catch (error) {
    logger.error('Generate workDes failed', error);
    return { code: -1, msg: failureText(error) };
  }
}

export async function getWorkDescData(job: PreparedJob): Promise<WorkDescription> {
  const { ext, folder, logger, uvElements, dtfElements } = job;
  const files = filesOf(ext);
  const path = `${folder}/${uvFiles.workDescription}`;
  // The file of another job would pass for this one's.
  await files.removeSync(path).catch(() => undefined);
  const { code, msg } = await generatePrnOrPd(job, `${folder}/${uvFiles.printFile}.pd`);
  if (code !== 0) {
    logger.error('Gen workDes failed', msg);
    job.ordered?.throwIfAborted();
    const key = 'device.pv220.image_handle_error';
    ext.showMessage({ key, contentI18nKey: key, type: 'error' });
    throw new Error(msg || 'generatePrnOrPd failed');
  }
  let work: WorkDescription;
  try {
    // Asks until the phone tells: without this file both heads would be heated for a print that needs one.
    work = await askUntilTold(() => files.read2JSON<WorkDescription | null>(path));
  } catch (error) {
    const text = 'native 报生成成功但 workDes.json 缺失/为空，通常意味着本轮切片输入为空';
    logger.error(text, { uvElements: uvElements.length, dtfElements: dtfElements.length }, error);
    throw new Error(`workDes.json 缺失或内容为空: ${path}`);
  }
  await files.removeSync(`${folder}/${uvFiles.gcode}`);
  await removeEstimatedRgbaFiles(files, folder, logger);
  await removeRipSourceLayerDirs(job);
  return work;
}

/** The kit leaves raw pictures beside the job's folder. */
async function removeEstimatedRgbaFiles(files: PrinterFiles, folder: string, logger: Logger): Promise<void> {
  const parent = folder.replace(/\/+$/, '').replace(/\/?[^/]*$/, '');
  if (!parent) return;
  const names = await files.readdirSync(parent).catch((error) => {
    logger.warn('step:readdirRoot.failed', error);
    return [];
  });
  const raw = names.filter((name) => name.toLowerCase().endsWith('.rgba'));
  for (const name of raw) await files.removeSync(`${parent}/${name.split('/').at(-1)}`);
  logger.log('removeEstimatedRgbaFiles', raw.length, raw);
}

/** The folder with an element's slices, below the job's folder. Undefined for a path that leads elsewhere. */
function layerFolder(path: unknown): string | undefined {
  const parts = String(path ?? '')
    .replaceAll('\\', '/')
    .replace(/^\/+|\/+$/g, '')
    .split('/');
  const isInside = parts.every((part) => !['', '.', '..'].includes(part));
  return isInside && parts.length > 1 && parts.at(-1) === 'layers' ? parts.join('/') : undefined;
}

/** The printer slices raised elements itself, so their many layers need not be sent. */
async function removeRipSourceLayerDirs({ ext, folder, logger, uvElements }: PreparedJob): Promise<void> {
  const files = filesOf(ext);
  const raised = uvElements.filter(({ processingType }) => processingType !== 'PLANE_PRINT');
  const removable = new Set(raised.map(({ reliefPara }) => layerFolder(reliefPara.output_name)));
  removable.delete(undefined);
  if (!removable.size) {
    logger.log('step:skip.noRemovableItems');
    return;
  }
  const orders = await files
    .read2JSON<{ output_dir?: string }[]>(`${folder}/${uvFiles.sliceParam}`)
    .catch((error) => {
      logger.warn('step:readSliceConfig.failed', error);
      return undefined;
    });
  if (!Array.isArray(orders)) {
    if (orders !== undefined) logger.warn('step:skip.invalidSliceConfig');
    return;
  }
  const removed: string[] = [];
  for (const path of new Set(orders.map(({ output_dir }) => layerFolder(output_dir)))) {
    if (!path || !removable.has(path) || !(await files.exists(`${folder}/${path}`))) continue;
    await files.removeSync(`${folder}/${path}`);
    removed.push(path);
  }
  logger.log('removeRipSourceLayerDirs', removed);
}
