import { EstimatedTimeId } from '@/ext-framework/contract/algorithm';
import { Attempts } from '@/ext-framework/processing/upload-attempt';
import { GcodeFileLayout } from '@/gcode/job/file-layout';
import { prepareExclusively } from '@/gcode/job/preparation-queue';
import { genReliefData, type SliceTools } from '@/gcode/series/lr/relief-slicer';
import { withDataChecks, withDeviceChecks } from '../checks/guard';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { Delivery } from './delivery';
import { exportJob } from './export-job';
import { FrameProcessor } from './frame-processor';
import { type PackageOptions, packJob } from './job-package';
import { currentTaskId, sendJob, sendJobByPhone, type TransferOptions } from './job-transfer';
import { OwnPrograms } from './own-programs';
import {
  type PackageResult,
  type ProjectPackage,
  type ReportData,
  uploadProjectPackage,
  writeProjectReportData,
} from './project-report';

export interface UploadOptions extends TransferOptions {
  /** The job belongs to a task, whose id the machine reports; true by default. */
  hasTaskId?: boolean;
  previewPath?: string;
  /** Begun by the caller, so that a cancel counts from then on. */
  delivery?: Delivery;
}

export type OnPass<R> = (action: () => R) => unknown;
export type OnFail = (key: string) => unknown;

const uploadChecks = withDeviceChecks('uploadGCode');
const startChecks = withDeviceChecks('startProcess');
const exportChecks = withDataChecks('exportGcode');

/** With old firmware these take the frame ahead of its job, for the machine's own button. */
const MODELS_WITH_FRAME_BUTTON = ['SabloMax', 'LR330', 'LR380'];

/** The machine's side of a job. */
export class SabloMaxProcessor extends FrameProcessor {
  readonly programs: OwnPrograms;
  readonly jobs = new Attempts((previous?: Delivery) => new Delivery(previous));

  constructor(ext: SabloMaxDevice) {
    super(ext);
    this.programs = new OwnPrograms(ext);
  }

  uploadGCode(onPass: OnPass<Promise<true>>, onFail: OnFail, options?: UploadOptions) {
    const begin = this.jobs.announce();
    const upload = (job?: UploadOptions) => this.uploadGCodeCore({ ...job, delivery: begin() });
    return uploadChecks.runSoft(this.ext, upload, onPass, onFail, options);
  }

  /** Fails with false when the transfer fails or the user cancels it. */
  async uploadGCodeCore({
    delivery = this.jobs.announce()(),
    ...options
  }: UploadOptions = {}): Promise<true> {
    const { ext, logger } = this;
    const { hasTaskId = true, previewPath } = options;
    await this.beforeUploadGcode();
    await this.endFraming();
    if (delivery.isCancelled) throw false;
    if (this.isUploadWalkBorderBeforeProcess && ext.dataParser && this.walkBorderGcode) {
      const params = { ...this.frameOrder, operate: 'upload' };
      await ext.apis!.uploadWalkBorder!({ data: { gcode: this.walkBorderGcode }, params });
    }
    if (!ext.againProcess) await this.createTarFile(undefined, { previewPath });

    const taskId = hasTaskId ? currentTaskId(ext) : undefined;
    const send = ext.useNewProtocol ? sendJob : sendJobByPhone;
    try {
      delivery.throwIfCancelled();
      await send(ext, { delivery, taskId, logger }, options);
    } catch (error) {
      logger.error('uploadGcode by builder error', error, { taskId, reported: ext.deviceInfo.taskId });
      throw false;
    }
    return true;
  }

  // For models that have something to prepare.
  async beforeGenerate(): Promise<void> {}
  protected async beforeUploadGcode(): Promise<void> {}

  get isUploadWalkBorderBeforeProcess(): boolean {
    return !this.ext.useNewProtocol && MODELS_WITH_FRAME_BUTTON.includes(this.ext.id);
  }

  createTarFile(estimate?: number, options: Omit<PackageOptions, 'estimate'> = {}): Promise<void> {
    return packJob(this.ext, this.programs, this.logger, { ...options, estimate });
  }

  /** Once the machine may have the job, it has to be stopped too. */
  async cancelUploadGCode(): Promise<void> {
    const job = this.jobs.cancel();
    if (job?.isOrdered) await this.ext.apis!.cancelPrint!();
    await job?.openOutcome;
  }

  /** The job of the last upload is over: a later cancel of the upload must not stop another one. */
  forgetUpload(): void {
    this.jobs.forget();
  }

  // The run.

  startProcess(onPass: OnPass<Promise<void>>, onFail: OnFail) {
    return startChecks.runSoft(this.ext, () => this.startProcessCore(), onPass, onFail);
  }

  async startProcessCore(): Promise<void> {
    const { ext, logger } = this;
    logger.log('startProcess');
    try {
      if (!ext.md?.supportAndEnable) await ext.apis!.startPrint!();
      else {
        logger.log('startProcess via MD');
        await ext.md.startProcess();
      }
    } catch (error) {
      logger.error('startProcess error:', error);
      throw error;
    }
  }

  pauseProcessingCore(): Promise<unknown> {
    return this.ext.pauseProcessingCore();
  }

  /** Nothing starts any more, however far it has come. Answers what was on its way to the machine. */
  withdraw(): (Delivery | undefined)[] {
    this.ext.processing.withdraw();
    return [this.jobs.cancel(), this.frames.cancel()];
  }

  /** Ends whatever the machine does or is about to do. */
  async cancelProcessingCore(): Promise<void> {
    const cancelled = this.withdraw();
    await this.ext.apis!.cancelPrint!();
    for (const delivery of cancelled) await delivery?.openOutcome;
  }

  /** Seconds, -1 without an estimate. By default that of the machine's own program. */
  async estimatedTime(path?: string): Promise<number> {
    const { ext, logger } = this;
    const { workingType } = ext;
    const id = EstimatedTimeId[ext.id];
    const gcodePath = path ?? (await this.findOwnProgram());
    if (!gcodePath) return -1;
    const input = { extId: ext.id, estimatedTimeId: id, workingType, gcodePath };
    const pairs = Object.entries(input).map((pair) => pair.join('='));
    logger.log(`[estimatedTime] input: ${pairs.join(', ')}`);
    const start = Date.now();
    const seconds = await ext.calCulateEstimatedTime({
      id,
      workingType,
      useNewMotionVersion: true,
      gcodePath,
    });
    logger.log(`[estimatedTime] result: ${seconds}s (calc took ${Date.now() - start}ms)`);
    return seconds;
  }

  /** The kit takes paths within the app data folder. */
  private async findOwnProgram(): Promise<string | undefined> {
    const path = await prepareExclusively(() => this.programs.find(GcodeFileLayout.gcodePath));
    return path?.replace(`${this.ext.appDataPath}/`, '');
  }

  // What belongs to the job.

  /** Cuts the reliefs of the job into their layers. */
  processingReliefData(): Promise<void> {
    const { dataParser, fileHelper, deviceContext, deviceInfo } = this.ext;
    const zqm = { sliceImage: deviceContext.sliceImage } as SliceTools['zqm'];
    return genReliefData(dataParser!, { fs: fileHelper, zqm }, deviceInfo);
  }

  exportXf(): Promise<void> {
    return exportChecks.run(this.ext, () => exportJob(this.ext));
  }

  async writeProjectReportData(report: ReportData): Promise<void> {
    await writeProjectReportData(this.ext, report);
  }

  uploadProjectPackage(request: ProjectPackage): Promise<PackageResult> {
    return uploadProjectPackage(this.ext, this.logger, request);
  }

  /** The machine has one job at a time: framing ends before one is sent. */
  private async endFraming(): Promise<void> {
    await this.frames.cancel()?.openOutcome;
    await this.stopWalkBorderInProcess();
  }
}
