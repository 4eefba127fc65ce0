import type { ProcessTaskFiles, TaskManager } from '@/ext-framework/contract/task-manager';
import { copyFile, writeAnew } from '../../printer-core/folders';
import { filesOf } from '../../printer-core/phone';
import type { FilmPrinter } from '../film-printer';
import { BASE_PROFILE } from '../rip-files/colour-profiles';
import { PrintFile } from '../rip-files/file-names';
import type { FilmTaskRecord, TaskPatch } from './film-task';

/** A print's files, by their full paths. */
export interface PrintTaskFiles extends ProcessTaskFiles {
  readonly prnPath: string;
  readonly pdPath: string;
  readonly preLook: string;
  readonly preLookThumb: string;
  readonly whiteLayerPath: string;
  readonly prnParamPath: string;
  readonly adobeIccPath: string;
  readonly workDes: string;
  optionalIccPath(name: string): string;
}

/** The host stores the tasks of film printers by the ids that the printers give them. */
interface PrintTaskManager extends TaskManager {
  createPVCustomTask(): PrintTaskFiles;
  getTaskById(id: string): PrintTaskFiles | undefined;
  setTaskById(id: string, files: PrintTaskFiles): void;
}

export const printTasksOf = ({ taskManager }: Pick<FilmPrinter, 'taskManager'>) =>
  taskManager as PrintTaskManager;

/** Writes the files that the printer wants before it makes a task. They get their id from the printer's answer. */
export async function prepareTask(ext: FilmPrinter, type: string): Promise<PrintTaskFiles> {
  const task = printTasksOf(ext).createPVCustomTask();
  await ext.processUtils.createWorkDesc(type);
  await ext.processUtils.requireCalibration();
  const thumb = `${ext.commonPath}/${PrintFile.THUMB}`;
  await writeAnew(ext, ext.preTaskPath, async () => {
    // The file service doesn't report failures by itself.
    if (!(await filesOf(ext).zipFiles([thumb, ext.workDesPath], ext.preTaskPath, true)))
      throw new Error('The print could not be packed.');
  });
  return task;
}

/** Copies the prepared files for the task, as the next design replaces them. The printer may ask for them at once. */
export async function keepTaskFiles(ext: FilmPrinter, task: PrintTaskFiles): Promise<void> {
  const files = filesOf(ext);
  const { processUtils, commonPath } = ext;
  const { previewImagePath, previewThumbImagePath, whiteLayerImagePath } = processUtils;
  const profile = processUtils.getIccName();
  const copies: [source: string, target: string][] = [
    [ext.workDesPath, task.workDes],
    [previewImagePath, task.preLook],
    [previewThumbImagePath, task.preLookThumb],
    [whiteLayerImagePath, task.whiteLayerPath.replace('.jpg', '.png')],
    [`${commonPath}/${BASE_PROFILE}`, task.adobeIccPath],
    [profile && `${commonPath}/${profile}`, task.optionalIccPath(profile)],
  ];
  for (const [source, target] of copies) {
    // Pictures and profiles that don't exist are left out, as a print can do without them.
    if (source && (await files.exists(source))) await copyFile(ext, source, target);
  }
  const params = await files.read2JSON<object>(`${commonPath}/${PrintFile.PARAMS}`);
  await files.writeJSON(task.prnParamPath, { ...params, onlyWorkDes: false });
}

/** The record of a new task. */
export async function describeTask(ext: FilmPrinter, fields: TaskPatch): Promise<FilmTaskRecord> {
  const deviceName = `${ext.config.name}-${ext.deviceInfo.name ?? ''}`;
  const task = { ...ext.taskDetails, ...fields, deviceName } as FilmTaskRecord;
  const project = await ext.postMessageToMain<{ url?: string }>('GetTabInfo', task.projectId);
  return { ...task, filePath: project?.url };
}
