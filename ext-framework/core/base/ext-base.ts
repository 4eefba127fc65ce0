import { reactive } from 'vue';
import type { JobDataParser } from '@/gcode/job/data-parser';
import type { PackageUpdater } from '../../contract/app-context';
import type { ProcessDefinition, ProcessingPageChoice } from '../../contract/definition';
import type { DeviceApis } from '../../contract/device-api';
import type { ElementDefaults } from '../../contract/ext';
import type { WalkBorderParams } from '../../contract/ext-events';
import { hostPage } from '../../contract/host-page';
import type { ImageType, ProcessMode } from '../../contract/processing';
import type { DeviceFormValues, ProcessingTypeEntry } from '../../contract/project-data';
import { saveBlobAs } from '../files/downloads';
import { type DefaultElementTip, findDefaultElement } from '../job/default-parameters';
import { isOverTravelling } from '../job/job-elements';
import { readDeviceLog } from './device-log';
import { ExtProjectBase } from './ext-project-base';
import { reportJob, type TaskDetails, type TaskDeviceInfo, taskDetailsOf } from './job-history';

const LOG_FILE_NAME = 'orvel_firmware_log.gz';

/** What every extension has, however its device is connected: contexts, job history, framing, lookups. */
export abstract class ExtBase extends ExtProjectBase {
  /** The local time of loading. Set by the host. */
  createTime?: string;

  // What the model offers.
  processingModes: (ProcessMode | { value: ProcessMode })[] = [];
  processingTypes: ProcessingTypeEntry[] = [];
  deviceDataValues: Partial<Record<ProcessMode, DeviceFormValues>> = {};
  elementDataValues?: ElementDefaults | (() => ElementDefaults);
  supportProcessingProgress = false;
  /** Statuses that are ignored while a job runs. */
  ignoreStatusInProcessing: string[] = [];
  /** Statuses that are passed to the job history. */
  shouldHandleEvent: string[] = [
    'START_PROCESS',
    'PAUSE_PROCESS',
    'CANCEL_PROCESS',
    'FINISH_PROCESS',
    'DISCONNECT',
  ];
  /** Changes an element's parameters before they are grouped. */
  transformCurrentForGk: NonNullable<JobDataParser['transformCurrentForGk']> = (params) => params;

  // The job of this extension.
  hasUploadGcode = false;
  /** The next START_PROCESS is the first of its job. */
  firstStartProcess = true;
  /** The next job repeats the previous one. */
  againProcess = false;
  againProcessStartPoint: unknown = '';
  latestDeviceMessageId = '';
  isLearning = false;
  canvasImgUrl = '';
  addonStatus?: unknown;
  customData?: unknown;

  private readonly jobFacts: TaskDeviceInfo = { totalTime: '' };
  private readonly framing = reactive<WalkBorderParams>({ power: 3, speed: 160 });
  private packageUpdater?: PackageUpdater;

  // Set when the device part of the extension is ready.
  abstract apis: DeviceApis | null;
  abstract readonly instanceId: string;
  abstract readonly isScreenPrintLayerProcess: boolean;
  abstract readonly batchProcess?: { readonly isBatchProcess: boolean };
  abstract hasLaserElement(): boolean;

  /** Updates the extension's own package. */
  get updater(): PackageUpdater {
    const { deviceContext, appContext, config } = this;
    const folder = hostPage.KWS ? appContext.version : 'temp';
    this.packageUpdater ??= new appContext.utils.updater({
      resId: String(config.extContentId),
      dest: `${deviceContext.appDataPath}/exts/${folder}`,
    });
    return this.packageUpdater;
  }

  // The components of the process page.

  queryProcessingRightSideBarCom(status: string, argument?: unknown): unknown {
    const { rightSideBar, layerOrderRightSideBar } = this.processConfig;
    const choice = this.isScreenPrintLayerProcess
      ? { ...rightSideBar, ...layerOrderRightSideBar }[status]
      : rightSideBar?.[status];
    return typeof choice === 'function'
      ? (choice as (arg: unknown) => unknown)(argument)
      : rightSideBar?.[status];
  }

  queryProcessingHeaderCom(status: string): unknown {
    const { inProcessingHeader } = this.processConfig;
    return typeof inProcessingHeader === 'function'
      ? this.choose(inProcessingHeader, status)
      : inProcessingHeader?.[status];
  }

  queryProcessingContentCom(status: string): unknown {
    const { inProcessingContent } = this.processConfig;
    return inProcessingContent && this.choose(inProcessingContent, status);
  }

  queryUploadRightSiderCom(status: string): unknown {
    const { uploadRightSiderBar: bar } = this.processConfig;
    return typeof bar === 'function' ? (bar as (status: string) => unknown)(status) : bar || '';
  }

  private get processConfig(): ProcessDefinition {
    return this.config.process ?? {};
  }

  private choose(choice: ProcessingPageChoice, status: string): unknown {
    return choice(status, this.deviceInfo, this.batchProcess?.isBatchProcess ?? false);
  }

  getProcessingSteps(_mode?: ProcessMode, _data?: unknown): unknown[] {
    return [];
  }

  getProcessingTypes({ mode, imageType }: { mode?: ProcessMode; imageType?: ImageType } = {}) {
    return this.processingTypes.filter(
      (type) => (!mode || type.modes.includes(mode)) && (!imageType || type.imageType === imageType),
    );
  }

  // Framing.

  get walkBorderParams(): WalkBorderParams {
    return this.framing;
  }

  set walkBorderParams({ power, speed, mode }: WalkBorderParams) {
    Object.assign(this.framing, { power, speed }, mode && { mode });
  }

  get walkBorderConfig(): unknown {
    const { walkBorder } = this.processConfig;
    return walkBorder?.[String(this.deviceInfo.power)] ?? walkBorder?.default;
  }

  async stopWalkBorder(): Promise<void> {
    if (this.dataParser) this.dataParser.isWalkBorder = false;
    await this.apis!.stopWalkBorder();
  }

  // The job.

  killGcodeWorker(): Promise<unknown> {
    if (this.dataParser) this.dataParser.stopFlag = true;
    return this.deviceContext.zqm.killGcodeGenerate();
  }

  /** Whether an engraving would run past the work area. */
  checkOverDict(): boolean {
    const { elementsData, source } = this.dataParser!;
    return isOverTravelling(elementsData, source.params, this.baseProcessingArea);
  }

  /** The first element whose parameters still are the model's defaults. */
  checkDefaultElement(): DefaultElementTip {
    const { elementDataValues: defaults = {} } = this;
    return findDefaultElement(
      this.dataParser!.elementsData,
      typeof defaults === 'function' ? defaults.call(this) : defaults,
      this.dataSource?.currentDeviceData.mode,
    );
  }

  /** The device reports the id of the task that it works on. */
  get supportTaskId(): boolean {
    return Boolean(this.deviceInfo.taskId);
  }

  get isSupportTaskId(): boolean {
    return this.supportTaskId;
  }

  get taskDetails(): TaskDetails {
    return taskDetailsOf(this);
  }

  /** An assigned record is merged into the known facts. */
  get taskDeviceInfo(): TaskDeviceInfo {
    return this.jobFacts;
  }

  set taskDeviceInfo(facts: TaskDeviceInfo) {
    Object.assign(this.jobFacts, facts);
  }

  generateProcessingTask(status: string): Promise<void> {
    return reportJob(this, status);
  }

  // The device.

  async getDeviceLog(onProgress?: (fraction: number) => void): Promise<File | string> {
    const { bytes, name } = await readDeviceLog(this.apis!, this.useNewProtocol, onProgress);
    return new File([bytes], name || LOG_FILE_NAME, { type: 'application/gzip' });
  }

  async exportLog(fileName = 'vyx_device_log.gz'): Promise<void> {
    const { bytes } = await readDeviceLog(this.apis!, this.useNewProtocol);
    saveBlobAs(fileName, new Blob([bytes]));
  }

  dispose(): void {}

  toJSON(): { info: unknown } {
    return { info: this.deviceInfo };
  }
}
