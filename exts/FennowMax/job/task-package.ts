import { failureText } from '@/common/failure-text';
import { GcodeFileLayout } from '@/gcode/job/file-layout';
import type { FennowMaxExt } from '../device/fennow-max-ext';
import { PrintToolType, processHeadTable } from '../heads/head-table';

const ARCHIVE = 'taskList.zip';

export interface TaskFiles {
  /** Relative to the app data folder, with a slash at its end. */
  gcodeRootPath: string;
  gcodePath: string;
  currentTaskPreviewPath: string;
  processingSnapshotPath: string;
}

export function taskFilesOf({ taskManager }: Pick<FennowMaxExt, 'taskManager'>): TaskFiles {
  const { gcode = 'task/gcode.txt', gcodePath = gcode, ...task } = taskManager.tempTask;
  const gcodeRootPath = gcode.slice(0, gcode.lastIndexOf('/') + 1);
  return {
    gcodeRootPath,
    gcodePath,
    currentTaskPreviewPath:
      task.currentTaskPreviewPath || task.currentTaskPreview || `${gcodeRootPath}currentTaskPreview.png`,
    processingSnapshotPath: (task as { previewPath?: string }).previewPath || `${gcodeRootPath}preview.png`,
  };
}

export const archivePath = (ext: Pick<FennowMaxExt, 'taskManager'>) =>
  taskFilesOf(ext).gcodeRootPath + ARCHIVE;

interface Program {
  toolType: string;
  fileName: string;
}

function programsOf({ currentProcesses }: FennowMaxExt): Program[] {
  if (currentProcesses.length === 0) {
    return [{ toolType: PrintToolType.Laser, fileName: `1-${processHeadTable.LASER!.out}` }];
  }
  return currentProcesses.map(({ processHead, gcode }) => ({
    toolType: processHeadTable[processHead]!.processType,
    fileName: gcode,
  }));
}

/** The machine reads from it which program is for which tool, and in which order. */
export function describeTasks(programs: readonly Program[]): object {
  const tasks = programs.map(({ toolType, fileName }, at) => [
    `t_${at}`,
    { cycle_num: 1, tool_type: toolType, file_name: fileName },
  ]);
  return {
    task_total: programs.length,
    task_list: tasks.map(([name]) => name),
    ...Object.fromEntries(tasks),
  };
}

/** A job that runs again has its program in its task; the others may have been made since. */
async function findProgram(ext: FennowMaxExt): Promise<{ program?: string; ownCopy: string }> {
  const { appDataPath, taskManager, deviceInfo, programs, againProcess, fileHelper } = ext;
  const task = taskManager.getTask(deviceInfo.snCode ?? '');
  const ownCopy = `${appDataPath}/${task.gcode}`;
  if (!againProcess) return { program: await programs.find(GcodeFileLayout.gcodePath), ownCopy };
  return { program: (await fileHelper.exists(ownCopy)) ? ownCopy : undefined, ownCopy };
}

/** Packs the job for the machine. False when that fails: nothing may be sent in its place. */
export async function packTasks(ext: FennowMaxExt): Promise<boolean> {
  const { appDataPath, fileHelper } = ext;
  const { gcodeRootPath } = taskFilesOf(ext);
  const folder = `${gcodeRootPath}taskList`;
  const fullFolder = `${appDataPath}/${folder}`;
  try {
    // Programs and archive of the job before must not be taken for those of this one.
    for (const path of [fullFolder, `${appDataPath}/${archivePath(ext)}`]) {
      if (await fileHelper.exists(path)) await fileHelper.emptyAppDirSync(path, true);
    }
    const { program, ownCopy } = await findProgram(ext);
    if (!program) throw new Error('there is no program to send');
    const programs = programsOf(ext);
    for (const { fileName } of programs) await fileHelper.copy(program, `${fullFolder}/${fileName}`);
    if (program !== ownCopy) await fileHelper.copy(program, ownCopy);
    await fileHelper.writeData(`${fullFolder}/describe.json`, JSON.stringify(describeTasks(programs)));
    // The file service keeps its failures to itself.
    if (!(await fileHelper.zipDir(folder, archivePath(ext))))
      throw new Error('the archive could not be made');
    ext.programs.noteSent();
    return true;
  } catch (error) {
    ext.logError('zip task error: ', failureText(error));
    return false;
  }
}
