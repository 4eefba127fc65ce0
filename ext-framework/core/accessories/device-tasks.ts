/*
 * Creates the task of the next job, carries files of earlier tasks over into it, and estimates how
 * long a G-code file takes. Both methods work through the extension's shared taskManager:
 * genTaskId copies from its tempTask or from the device's current task, and the estimate reads
 * tempTask unless it gets another path.
 */
import type { EstimateOptions } from '../../processing/job/segmented-process';
import { copyFilesIfPresent } from '../../processing/job/task-files';
import type { DeviceExtBase } from '../base/device-ext-base';
import type { DeviceTasks } from '../base/parts';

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
export class JobTasks implements DeviceTasks {
  constructor(private readonly ext: TaskExt) {}

  async genTaskId(): Promise<string> {
    const { id, deviceInfo, taskManager, segmentedProcess } = this.ext;
    const { snCode = '' } = deviceInfo;
    const current = taskManager.getTask(snCode);
    // A repeated job takes its border and preview from the current task, a new one from tempTask.
    // The head and tail files come from the current task in both cases.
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

  async estimateProcessingTime({
    id: settingType,
    workingType,
    useNewMotionVersion,
    gcodePath = this.ext.taskManager.tempTask.gcodePath,
  }: EstimateOptions & { gcodePath?: string }): Promise<number> {
    // A workingType of 0 is sent too, as its type is tested and not its truth.
    const result = await this.ext.zqm.zqmHandle('GCodeTimeEstimateSync', {
      paths: [{ attributeName: 'gcodePath', isAbsolutePath: false, value: gcodePath }],
      settingType,
      motionVersion: useNewMotionVersion ? 1 : 0,
      ...(typeof workingType === 'number' && { WorkingType: workingType }),
    });
    const totalTime = typeof result?.time === 'number' ? result.time : -1;
    this.ext.taskDeviceInfo = { totalTime };
    return result?.code === 0 ? totalTime : -1;
  }
}
