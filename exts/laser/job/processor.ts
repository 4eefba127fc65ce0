import { EstimatedTimeId } from '@/ext-framework/contract/algorithm';
import { UnansweredError } from '@/ext-framework/processing/delivery/job-requests';
import type { UploadAttempt } from '@/ext-framework/processing/delivery/upload-attempt';
import { GcodeFileLayout } from '@/gcode/job/file-layout';
import { prepareExclusively } from '@/gcode/job/preparation-queue';
import { genReliefData, type SliceTools } from '@/gcode/series/lr/relief-slicer';
import { withDataChecks, withDeviceChecks } from '../checks/guard';
import { exportJob } from './export-job';
import { FrameProcessor } from './frame-processor';
import { type PackageOptions, packJob } from './job-package';
import { currentTaskId, sendJob, sendJobByPhone, type TransferOptions } from './job-transfer';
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
  /** Begun by the caller. */
  upload?: UploadAttempt;
}

export type OnPass<R> = (action: () => R) => unknown;
export type OnFail = (key: string) => unknown;

const uploadChecks = withDeviceChecks('uploadGCode');
const startChecks = withDeviceChecks('startProcess');
const exportChecks = withDataChecks('exportGcode');

/** The machine's side of a job. */
export class SabloMaxProcessor extends FrameProcessor {
  uploadGCode(onPass: OnPass<Promise<true>>, onFail: OnFail, options?: UploadOptions) {
    const { orders, delivery } = this.ext;
    const ordered = orders.begin('job');
    const send = (job?: UploadOptions) =>
      this.uploadGCodeCore({ ...job, upload: delivery.beginJob(ordered) });
    return uploadChecks.runSoft(this.ext, send, onPass, onFail, options);
  }

  /** Fails with false when the transfer fails or the user cancels it, unless the machine may have the job. */
  async uploadGCodeCore({
    upload = this.ext.delivery.beginJob(),
    ...options
  }: UploadOptions = {}): Promise<true> {
    const { ext, logger } = this;
    const { hasTaskId = true, previewPath } = options;
    await this.beforeUploadGcode();
    await this.endFraming();
    await ext.delivery.settleLastStop();
    if (upload.isCancelled) throw false;
    if (this.isUploadWalkBorderBeforeProcess && ext.dataParser && this.walkBorderGcode) {
      const params = { ...this.frameOrder, operate: 'upload' };
      await ext.apis!.uploadWalkBorder!({ data: { gcode: this.walkBorderGcode }, params });
    }
    if (!ext.againProcess) await this.createTarFile(undefined, { previewPath });

    const taskId = hasTaskId ? currentTaskId(ext) : undefined;
    const send = ext.useNewProtocol ? sendJob : sendJobByPhone;
    try {
      upload.throwIfCancelled();
      await send(ext, { upload, taskId, logger }, options);
    } catch (error) {
      logger.error('uploadGcode by builder error', error, { taskId, reported: ext.deviceInfo.taskId });
      throw error instanceof UnansweredError ? error : false;
    }
    return true;
  }

  /** Some models frame by the temperature of their laser. */
  async beforeGenerate(): Promise<void> {
    await this.ext.getBlueLaserNTC?.();
  }
  /** For models that have something to prepare. */
  protected async beforeUploadGcode(): Promise<void> {}

  get isUploadWalkBorderBeforeProcess(): boolean {
    return !this.ext.useNewProtocol && this.ext.config.hasFrameButton;
  }

  createTarFile(estimate?: number, options: Omit<PackageOptions, 'estimate'> = {}): Promise<void> {
    return packJob(this.ext, this.logger, { ...options, estimate });
  }

  // The run.

  startProcess(onPass: OnPass<Promise<void>>, onFail: OnFail) {
    return startChecks.runSoft(this.ext, () => this.startProcessCore(), onPass, onFail);
  }

  async startProcessCore(): Promise<void> {
    const { ext, logger } = this;
    logger.log('startProcess');
    try {
      if (!ext.md?.supportAndEnable) await ext.delivery.start(() => ext.apis!.startPrint!());
      else {
        logger.log('startProcess via MD');
        await ext.md.startProcess();
      }
    } catch (error) {
      logger.error('startProcess error:', error);
      throw error;
    }
  }

  /** Seconds, -1 without an estimate. By default that of the machine's own program. */
  async estimatedTime(path?: string): Promise<number> {
    const { ext, logger } = this;
    const id = EstimatedTimeId[ext.id];
    const gcodePath = path ?? (await this.findOwnProgram());
    const { workingType } = ext;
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
    const path = await prepareExclusively(() => this.ext.programs.find(GcodeFileLayout.gcodePath));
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
  async endFraming(): Promise<void> {
    this.ext.orders.withdraw('frame');
    await this.stopWalkBorderInProcess();
  }
}
