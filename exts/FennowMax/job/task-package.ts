import { failureText } from '@/common/failure-text';
import { JobFile, NO_PROGRAM, type PreparedJob } from '@/ext-framework/processing/job/prepared-job';
import { copyWhole } from '@/ext-framework/processing/job/task-files';
import type { FennowMaxExt } from '../device/fennow-max-ext';
import { PrintToolType, processHeadTable } from '../heads/head-table';
import type { JobSteps } from './job-steps';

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

export const archivePath = ({ folder }: PreparedJob) => folder + ARCHIVE;

interface Program {
  toolType: string;
  fileName: string;
}

function programsOf({ currentProcesses }: JobSteps): Program[] {
  if (currentProcesses.length === 0) {
    return [{ toolType: PrintToolType.Laser, fileName: `1-${processHeadTable.LASER!.out}` }];
  }
  return currentProcesses.map(({ processHead, gcode }) => ({
    toolType: processHeadTable[processHead]!.processType,
    fileName: gcode,
  }));
}

/** Tells the machine which program is for which tool, and in which order. */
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

/** Packs the job for the machine. Answers false if that fails: then nothing may be sent. */
export async function packTasks(ext: FennowMaxExt, job: PreparedJob): Promise<boolean> {
  const { appDataPath, fileHelper } = ext;
  const folder = `${job.folder}taskList`;
  const fullFolder = `${appDataPath}/${folder}`;
  try {
    const programs = programsOf(ext.steps);
    for (const { fileName } of programs) {
      const copy = `${fullFolder}/${fileName}`;
      await copyWhole(fileHelper, `${appDataPath}/${job.folder}${JobFile.program}`, copy);
      // The phone may report a copy that it hasn't made.
      if (!(await fileHelper.exists(copy))) throw new Error(NO_PROGRAM);
    }
    await fileHelper.writeData(`${fullFolder}/describe.json`, JSON.stringify(describeTasks(programs)));
    // The file service doesn't throw when it fails.
    if (!(await fileHelper.zipDir(folder, archivePath(job))))
      throw new Error('the archive could not be made');
    await fileHelper.removeSync(fullFolder);
    return true;
  } catch (error) {
    ext.logError('zip task error: ', failureText(error));
    return false;
  }
}
