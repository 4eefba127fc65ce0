import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { copyFilesIfPresent } from './task-files';
import { type EstimateOptions, estimateProgram } from './time-estimate';

type TaskExt = Pick<
  DeviceExtBase,
  | 'id'
  | 'againProcess'
  | 'deviceInfo'
  | 'fileHelper'
  | 'isScreenPrintLayerProcess'
  | 'segmentedProcess'
  | 'taskDeviceInfo'
  | 'taskManager'
  | 'zqm'
>;

/** Every uploaded job is a task of its device, with files of its own. */
export class JobTasks {
  constructor(private readonly ext: TaskExt) {}

  /** Makes the device's next task from the prepared files and answers its id. */
  async genTaskId(): Promise<string> {
    const { id, deviceInfo, taskManager, segmentedProcess } = this.ext;
    const { snCode = '' } = deviceInfo;
    const current = taskManager.getTask(snCode);
    const prepared = this.ext.againProcess ? current : taskManager.tempTask;
    const next = taskManager.createTask(id, snCode);

    const copy = (names: string[], { gcodeRootPath }: typeof current) =>
      copyFilesIfPresent(this.ext.fileHelper, names, gcodeRootPath, next.gcodeRootPath);
    if (this.ext.isScreenPrintLayerProcess) await segmentedProcess.beforeGenTaskId(current, next);
    else await copy(['gcode.txt'], prepared);
    await copy(['border.txt', 'currentTaskPreview.png'], prepared);
    await copy(['head.txt', 'tail.txt'], current);
    return next.id;
  }

  /** Seconds, -1 when there is no estimate. */
  async estimateProcessingTime({
    gcodePath = this.ext.taskManager.tempTask.gcodePath,
    ...options
  }: EstimateOptions & { gcodePath?: string }): Promise<number> {
    const { isDone, time } = await estimateProgram(this.ext.zqm, gcodePath, options);
    this.ext.taskDeviceInfo = { totalTime: time };
    return isDone ? time : -1;
  }
}
