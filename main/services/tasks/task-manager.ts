import { isSafePathPart } from '@/common/ids';
import { AsyncQueue } from '@/common/queue';
import { throttle } from '@/common/timing';
import { isValueOf } from '@/common/value-set';
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import type { TaskManager as ExtTaskManager } from '@/ext-framework/contract/task-manager';
import { toAppPath } from '../../bridge/app-home';
import { createLogger } from '../../bridge/logger';
import { fileHelper } from '../file-helper';
import { ProcessTaskApi } from './process-task-api';
import { ProcessTaskFiles } from './process-task-files';
import { mergeTask, type TaskRecord } from './task-record';

const logger = createLogger('[TaskManager]');

/** The names of task folders may begin with one of these platforms. */
const TaskPlatform = { PC: 'PC', PHONE: 'PHONE', PAD: 'PAD', MOBILE: 'mobile' } as const;

/** Manages the files of each device's task, and the records of all tasks. */
export class TaskManager implements ExtTaskManager {
  readonly platform = '';
  /** By serial number. The film printers also keep their own tasks here, by task id. */
  readonly tasks: Record<string, ProcessTaskFiles> = {};
  readonly throttledSaveTaskList = throttle(() => this.saveTaskList(), 2000);
  private taskList: TaskRecord[] | undefined;
  private readonly updates = new AsyncQueue();

  constructor(private readonly api = new ProcessTaskApi()) {}

  get tempTask(): ProcessTaskFiles {
    return new ProcessTaskFiles();
  }

  getTask(key: string): ProcessTaskFiles {
    return this.tasks[key] ?? this.tempTask;
  }

  getTaskById(key: string): ProcessTaskFiles | undefined {
    return this.tasks[key];
  }

  setTaskById(key: string, task: ProcessTaskFiles): void {
    this.tasks[key] = task;
  }

  createPVCustomTask(): ProcessTaskFiles {
    return new ProcessTaskFiles();
  }

  createTask(extId: string, snCode = ''): ProcessTaskFiles {
    const task = new ProcessTaskFiles(extId, snCode, this.platform);
    this.tasks[snCode] = task;
    return task;
  }

  /** After a new start of the page, finds the files of a running job by the id that the device reports. */
  checkTaskExist({ id, deviceInfo }: { id: string; deviceInfo: DeviceInfo }): void {
    const { snCode = '', taskId } = deviceInfo;
    // The id is used as the name of a folder.
    if (this.tasks[snCode] || !taskId || !isSafePathPart(taskId)) return;
    this.createTask(id, snCode).id = taskId;
  }

  /** Updates run one after another. Two at the same time would overwrite each other's changes. */
  updateTask(task: TaskRecord): Promise<void> {
    return this.updates.pushAsync(async () => {
      try {
        await this.saveUpdate(task);
        logger.log('updateTask success:', task.id);
      } catch (error) {
        logger.error(new Date().toLocaleString(), 'updateTask error:', error, task);
      }
    });
  }

  async readTaskList(): Promise<TaskRecord[]> {
    if (this.taskList) return this.taskList;
    try {
      const stored = await this.api.readAll();
      this.taskList ??= stored;
      return this.taskList;
    } catch (error) {
      // Not stored in `taskList`, so that the next call tries again.
      logger.error('the tasks could not be read', error);
      return this.taskList ?? [];
    }
  }

  async saveTaskList(): Promise<void> {
    if (this.taskList) await this.api.saveAll(this.taskList);
  }

  addTaskList(list: TaskRecord[]): void {
    this.taskList = list;
  }

  async deleteByOrderId(orderId: string | number): Promise<boolean> {
    const isDeleted = await this.api.deleteByOrderId(orderId);
    if (isDeleted) this.taskList = this.taskList?.filter((task) => String(task.orderId) !== String(orderId));
    return isDeleted;
  }

  async removeTaskListFile(): Promise<void> {
    await this.api.deleteAll();
    this.taskList = undefined;
    logger.log('Task list removed successfully');
  }

  /** The text of "head.txt" or "tail.txt", or an empty list if the file is missing. */
  async readHeadAndTailCode(key: string, name: string): Promise<string | never[]> {
    try {
      return await fileHelper.read2Str(this.codePath(key, name));
    } catch {
      return [];
    }
  }

  addHeadAndTailCode(key: string, name: string, text: string): Promise<unknown> {
    return fileHelper.write(this.codePath(key, name), text);
  }

  isTaskDir(name: string): boolean {
    const parts = name.split('_');
    return parts.length === 4 && isValueOf(TaskPlatform, parts[0]);
  }

  async getLocalTaskDirs(): Promise<string[]> {
    return (await listFolder(toAppPath('task'))).filter((name) => this.isTaskDir(name));
  }

  async getDirsWithPdFiles(): Promise<string[]> {
    const names = await listFolder(toAppPath('task'));
    const contents = await Promise.all(names.map((name) => listFolder(toAppPath(`task/${name}`))));
    return names.filter((_, at) => contents[at]!.some((file) => file.toLowerCase().endsWith('.pd')));
  }

  removeTaskDir(path: string): void {
    fileHelper.removeSync(path).catch((error) => logger.error('removeTaskDir', path, error));
  }

  /** Deletes the task folders whose names begin with a platform, and those with print data. This app's own tasks stay. */
  async removeTaskFileDir(): Promise<void> {
    try {
      const found = await Promise.all([this.getLocalTaskDirs(), this.getDirsWithPdFiles()]);
      let count = 0;
      for (const name of new Set(found.flat())) {
        const path = toAppPath(`task/${name}`);
        if (!(await fileHelper.exists(path))) continue;
        this.removeTaskDir(path);
        count++;
      }
      if (count > 0) {
        logger.log(`已删除 ${count} 个文件夹（包含符合加工文件命名规则的文件夹和包含pd文件的文件夹）`);
      }
    } catch (error) {
      logger.error('removeTaskFileDir', error);
    }
  }

  private codePath(key: string, name: string): string {
    return `${this.getTask(key).gcodeRootPath}${name}.txt`;
  }

  private async saveUpdate(task: TaskRecord): Promise<void> {
    if (task.currentStatus === 'DISCONNECT' && task.cannotReconnect) task.manualSet = true;
    const known = this.taskList?.find(({ id }) => id === task.id);
    // If the store can't be read, this fails for an unknown task, as what the store knows about it must not be overwritten.
    const read = this.api.read(task.id);
    const stored = (await (known ? read.catch(() => undefined) : read)) ?? known;
    if (!stored) await this.removeDuplicate(task);
    const record = stored ? mergeTask(stored, task) : task;
    await this.api.save(record);
    // Read before the new record is added, which would otherwise seem to be the only task.
    await this.readTaskList();
    this.cache(record);
  }

  /** Each side of an order has only one task, so an older one is deleted. */
  private async removeDuplicate({ id, orderId, sideId }: TaskRecord): Promise<void> {
    if (!orderId || !sideId) return;
    const others = await this.api.getByOrderId(orderId);
    const duplicate = others.find((other) => other.sideId === sideId && other.id !== id);
    if (!duplicate) return;
    await this.api.delete(duplicate.id);
    this.taskList = this.taskList?.filter((task) => task.id !== duplicate.id);
    logger.log(`删除重复任务: orderId=${orderId}, sideId=${sideId}, taskId=${duplicate.id}`);
  }

  private cache(record: TaskRecord): void {
    if (!this.taskList) return;
    const at = this.taskList.findIndex(({ id }) => id === record.id);
    if (at >= 0) this.taskList[at] = record;
    else if (record.currentStatus === 'START_PROCESS') this.taskList.unshift(record);
    else this.taskList.push(record);
  }
}

/** The names in a folder; empty if it can't be listed. */
async function listFolder(path: string): Promise<string[]> {
  const names = await fileHelper.readdirSync(path).catch(() => []);
  return Array.isArray(names) ? names : [];
}

export const taskManager = new TaskManager();
