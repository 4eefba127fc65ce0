import { isSafePathPart } from '@/common/ids';
import { succeeds } from '@/common/timing';
import { contentOf } from '@/gcode/job/file-content';
import { prepareExclusively } from '@/gcode/job/preparation-queue';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { isProgramKept } from './job-folder';
import { DESIGN, JobFile, NO_PROGRAM, type PreparedJob } from './prepared-job';
import { JOB_FILES } from './prepared-jobs';
import { copyFilesIfPresent, removeOldFiles } from './task-files';
import { type EstimateOptions, estimateProgram } from './time-estimate';

type TaskExt = Pick<
  DeviceExtBase,
  | 'id'
  | 'appDataPath'
  | 'deviceInfo'
  | 'fileHelper'
  | 'isScreenPrintLayerProcess'
  | 'programs'
  | 'segmentedProcess'
  | 'taskDeviceInfo'
  | 'taskManager'
  | 'zqm'
>;

export interface TaskRequest {
  /** The task to run again, instead of the job that was prepared last. */
  repeated?: string;
  /** The names of the job's files, the program first. */
  names?: readonly string[];
}

/** The values with which a task has passed its checks, in files of its folder: a new start of the app still finds them. */
export const TaskNote = {
  /** With another head mounted, the job would be burnt with another power. */
  parts: 'mountedHead.txt',
  thickness: 'thickness.txt',
  processingTypes: 'processingTypes.txt',
  /** The content of the program, as `contentOf` tells it. */
  program: 'program.txt',
} as const;
type TaskNote = (typeof TaskNote)[keyof typeof TaskNote];

const folderOf = (taskId: string) => (taskId ? `task/${taskId}/` : 'task/');

/** Every job that is sent is a task of its device, with files of its own. */
export class JobTasks {
  constructor(private readonly ext: TaskExt) {}

  /** Makes the device's next task, and answers its id. */
  begin({ repeated = '', names = JOB_FILES }: TaskRequest): Promise<string> {
    if (!isSafePathPart(repeated)) throw new Error(`task id cannot name a folder: ${repeated}`);
    return prepareExclusively(async () => {
      const { id, deviceInfo, taskManager, programs, segmentedProcess } = this.ext;
      const { snCode = '' } = deviceInfo;
      const current = taskManager.getTask(snCode);
      const isLayered = this.ext.isScreenPrintLayerProcess;
      const source: PreparedJob = isLayered
        ? { folder: folderOf(repeated) }
        : await (repeated ? this.findTask(repeated, names[0]!) : programs.take(names));
      const next = taskManager.createTask(id, snCode);
      const folder = folderOf(next.id);

      if (isLayered) await segmentedProcess.beforeGenTaskId(current, next);
      await this.copy([...(isLayered ? names.slice(1) : names), DESIGN], source.folder, folder);
      if (!isLayered) await this.requireFile(folder + names[0]);
      // A repeated job keeps its package and its notes.
      if (repeated) await this.copy([JobFile.package, ...Object.values(TaskNote)], source.folder, folder);
      await this.copy(['currentTaskPreview.png'], folderOf(repeated), folder);
      await this.copy(['head.txt', 'tail.txt'], folderOf(current.id), folder);
      programs.sent = { ...source, folder };
      // Not waited for, as the checksum of a large program takes long.
      if (!isLayered && !repeated) void succeeds(this.noteProgram(folder, names[0]!));
      await this.removeEnded(next.id, [current.id, repeated]);
      return next.id;
    });
  }

  /** Writes a note of the last task. */
  async note(name: TaskNote, value: string | number): Promise<void> {
    const { appDataPath, fileHelper, programs } = this.ext;
    await fileHelper.writeData(`${appDataPath}/${programs.sent!.folder}${name}`, String(value));
  }

  private async noteProgram(folder: string, program: string): Promise<void> {
    const { appDataPath, fileHelper } = this.ext;
    const content = await contentOf(fileHelper, appDataPath, folder + program);
    if (content) await fileHelper.writeData(`${appDataPath}/${folder}${TaskNote.program}`, content);
  }

  /** Empty for a task of another phone. */
  async readNote(name: TaskNote, taskId: string): Promise<string> {
    return taskId && isSafePathPart(taskId) ? this.ext.programs.read(folderOf(taskId) + name) : '';
  }

  private async findTask(taskId: string, program: string): Promise<PreparedJob> {
    const folder = folderOf(taskId);
    await this.requireFile(folder + program);
    // Half a program would be burnt like a whole one.
    const noted = await this.readNote(TaskNote.program, taskId);
    if (noted && !(await isProgramKept(this.ext, folder + program, noted))) throw new Error(NO_PROGRAM);
    const { programs } = this.ext;
    return programs.sent?.folder === folder ? programs.sent : programs.open(folder);
  }

  /**
   * After a new start of the app, finds the job that belongs to the machine's task. Nothing is known here of another
   * phone's.
   */
  async recall(taskId: string): Promise<void> {
    const { programs } = this.ext;
    if (programs.sent || !taskId || !isSafePathPart(taskId)) return;
    const job = await programs.open(folderOf(taskId));
    if (job.design) programs.sent ??= job;
  }

  private async requireFile(path: string): Promise<void> {
    const file = await this.ext.fileHelper.statFile(path);
    // The machine would finish an empty program at once, as if it had burnt something.
    if (!file || file.size === 0) throw new Error(NO_PROGRAM);
  }

  private copy(names: readonly string[], source: string, target: string): Promise<void> {
    const { fileHelper, appDataPath } = this.ext;
    return copyFilesIfPresent(fileHelper, names, `${appDataPath}/${source}`, `${appDataPath}/${target}`);
  }

  /** The device has one job at a time. The files of its last one stay, as it can be run again. */
  private async removeEnded(next: string, used: string[]): Promise<void> {
    const { appDataPath, fileHelper, deviceInfo } = this.ext;
    const kept = [next, deviceInfo.taskId, ...used];
    // The ids of a device's tasks differ by their time alone.
    const nameOf = (taskId: string) => taskId.slice(0, taskId.lastIndexOf('_'));
    const isOld = (name: string) => nameOf(name) === nameOf(next) && !kept.includes(name);
    await removeOldFiles(fileHelper, `${appDataPath}/task`, isOld);
  }

  /** Seconds, or -1 without an estimate. By default for the job that is sent next. */
  async estimateProcessingTime({
    gcodePath,
    ...options
  }: EstimateOptions & { gcodePath?: string }): Promise<number> {
    const path = await this.ext.programs.find(gcodePath);
    if (!path) return -1;
    const { isDone, time } = await estimateProgram(this.ext.zqm, path, options);
    this.ext.taskDeviceInfo = { totalTime: time };
    return isDone ? time : -1;
  }
}
