import { EstimatedTimeId } from '@/ext-framework/contract/algorithm';
import { isOrderLapsed } from '@/ext-framework/contract/orders';
import { raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { isNotSent, UnansweredError } from '@/ext-framework/core/errors/order-failures';
import type { UploadAttempt } from '@/ext-framework/processing/delivery/upload-attempt';
import { JobFile, NO_PROGRAM, type PreparedJob } from '@/ext-framework/processing/job/prepared-job';
import { GcodeFileLayout } from '@/gcode/job/file-layout';
import { genReliefData, type SliceTools } from '@/gcode/series/lr/relief-slicer';
import { ALIGNMENT } from '../calibration/alignment-run';
import { withDataChecks, withDeviceChecks } from '../checks/guard';
import { isLidOpen, lidOpened } from '../checks/lid-and-link';
import { exportJob } from './export-job';
import { FrameProcessor } from './frame-processor';
import { packagePath, packJob } from './job-package';
import {
  assertAligned,
  assertStartsAligned,
  currentTaskId,
  sendJob,
  sendJobByPhone,
  type TransferOptions,
} from './job-transfer';
import {
  type PackageResult,
  type ProjectPackage,
  type ReportData,
  uploadProjectPackage,
  writeProjectReportData,
} from './project-report';

export interface UploadOptions extends TransferOptions {
  /** Whether the job belongs to a task, whose id the machine reports. True by default. */
  hasTaskId?: boolean;
  /** The upload, if the caller has already begun it. */
  upload?: UploadAttempt;
}

export type OnPass<R> = (action: () => R) => unknown;
export type OnFail = (key: string) => unknown;

const uploadChecks = withDeviceChecks('uploadGCode');
const startChecks = withDeviceChecks('startProcess');
const exportChecks = withDataChecks('exportGcode');

/** Sends jobs to the machine and starts them. */
export class SabloMaxProcessor extends FrameProcessor {
  /** Ends the upload of a report's job package: on the machine it has the same name as the next job's. */
  protected untilNextJob = new AbortController();

  uploadGCode(onPass: OnPass<Promise<true>>, onFail: OnFail, options?: UploadOptions) {
    const { orders, delivery } = this.ext;
    const ordered = orders.begin('job');
    const send = async (job?: UploadOptions) =>
      this.uploadGCodeCore({ ...job, upload: delivery.beginJob(ordered) });
    return uploadChecks.runSoft(this.ext, send, onPass, onFail, options);
  }

  /**
   * Fails with false when the transfer fails or the user cancels it. Fails with an error when the machine may have the job
   * all the same, or when its code tells why the job was not sent.
   */
  async uploadGCodeCore({
    upload = this.ext.delivery.beginJob(),
    ...options
  }: UploadOptions = {}): Promise<true> {
    const { ext, logger } = this;
    const { hasTaskId = true } = options;
    // Read now, as another job may be prepared and another task begun before this one is sent.
    const job = ext.programs.sent;
    const taskId = hasTaskId ? currentTaskId(ext) : undefined;
    if (!job) throw new Error(NO_PROGRAM);
    this.untilNextJob.abort(new Error('another job follows'));
    this.untilNextJob = new AbortController();
    await this.beforeUploadGcode(upload.signal);
    // After a cancel the user may already frame or align the lights, which must not be ended.
    if (upload.isCancelled) throw false;
    await this.stopWalkBorderInProcess();
    await this.endAlignment();
    await assertAligned(ext);
    await ext.delivery.settleLastStop();
    await ext.jobHeight.note(job.design);
    if (upload.isCancelled) throw false;
    const frame =
      this.isUploadWalkBorderBeforeProcess && (await ext.programs.read(job.folder + JobFile.frame));
    if (frame) {
      const params = { ...this.frameOrder(job.design?.processMode), operate: 'upload' };
      await ext.apis!.uploadWalkBorder!({ data: { gcode: frame }, params });
    }
    const path = packagePath(ext, job);
    const isPacked = ext.againProcess && (await ext.fileHelper.exists(path));
    if (!isPacked) await this.createTarFile(undefined, job);

    const send = ext.useNewProtocol ? sendJob : sendJobByPhone;
    try {
      upload.throwIfCancelled();
      await send(ext, { upload, taskId, path, logger }, options);
    } catch (error) {
      logger.error('uploadGcode by builder error', error, { taskId, reported: ext.deviceInfo.taskId });
      const isTold = error instanceof UnansweredError || isNotSent(error) || isOrderLapsed(error);
      throw isTold ? error : false;
    }
    return true;
  }

  /** Reads what the program depends on: some models frame by the temperature of their laser. */
  async beforeGenerate(): Promise<void> {
    await Promise.all([this.ext.reader.renewSettings(), this.ext.getBlueLaserNTC?.()]);
  }
  /** For models that have something to prepare. */
  protected async beforeUploadGcode(_: AbortSignal): Promise<void> {}

  get isUploadWalkBorderBeforeProcess(): boolean {
    return !this.ext.useNewProtocol && this.ext.config.hasFrameButton;
  }

  createTarFile(estimate: number | undefined, job: PreparedJob): Promise<void> {
    return packJob(this.ext, this.logger, job, estimate);
  }

  // The run.

  startProcess(onPass: OnPass<Promise<void>>, onFail: OnFail) {
    const { orders, delivery } = this.ext;
    const ordered = orders.begin('job');
    const { taskAtWork } = delivery;
    const start = async () => {
      ordered.throwIfAborted();
      // The checks may have asked the user. By the time he answers, the machine may have another job.
      delivery.assertStillAt(taskAtWork);
      await this.startProcessCore();
    };
    return startChecks.runSoft(this.ext, start, onPass, onFail);
  }

  async startProcessCore(taskId?: string): Promise<void> {
    const { ext, logger } = this;
    logger.log('startProcess');
    const ordered = ext.orders.begin('job');
    try {
      const aligned = assertStartsAligned(ext);
      // Awaited later, as the machine is asked for its task at the same time.
      aligned.catch(() => undefined);
      const start = async () => {
        // The lid may have been opened while the machine was asked for its task.
        if (isLidOpen(ext)) raiseCommonError(lidOpened);
        return ext.apis!.startPrint!();
      };
      if (!ext.md?.supportAndEnable) {
        await ext.delivery.start(start, { taskId, check: () => aligned }).catch(async (error) => {
          // If the lights are not aligned, that is the failure to tell.
          await aligned;
          throw error;
        });
      } else {
        await aligned;
        ordered.throwIfAborted();
        logger.log('startProcess via MD');
        await ext.md.startProcess(taskId);
      }
    } catch (error) {
      logger.error('startProcess error:', error);
      throw error;
    }
  }

  /** Seconds, -1 without an estimate. */
  async estimatedTime(gcodePath: string = GcodeFileLayout.gcodePath): Promise<number> {
    const { ext, logger } = this;
    const id = EstimatedTimeId[ext.id];
    const { workingType } = ext;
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
    return uploadProjectPackage(this.ext, this.logger, { ...request, signal: this.untilNextJob.signal });
  }

  /**
   * Ends an alignment of the lights that native screens may have left open when a job was cancelled: the machine would burn
   * without its offsets.
   */
  private async endAlignment(): Promise<void> {
    const { runs } = this.ext;
    runs.cancel(new Error('a job follows'), ALIGNMENT);
    await runs.whenOver(ALIGNMENT);
    // After a single lost answer the machine may still lack its offsets.
    await runs.takeBackForJob();
  }
}
