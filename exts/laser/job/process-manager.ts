import type { MachineState } from '@/ext-framework/contract/machine-state';
import type { ProcessingStateSnapshot } from '@/ext-framework/contract/processing-state';
import { BaseProcessManager } from '@/ext-framework/processing/process-manager/process-manager';
import type { GenerateResult } from '@/gcode/context';
import { createGeneratorPlatform, type GeneratorHost } from '@/gcode/host';
import { GcodeFileLayout } from '@/gcode/job/file-layout';
import { GcodeGeneratorService } from '@/gcode/service';
import { withCheckKeys, withDeviceChecks } from '../checks/guard';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import type { Delivery } from './delivery';
import { currentTaskId } from './job-transfer';
import type { OnFail, OnPass, UploadOptions } from './processor';

const { gcodePath, borderPath } = GcodeFileLayout;

const uploadChecks = withDeviceChecks('uploadGCode');
const startChecks = withDeviceChecks('startProcess');
const linkChecks = withCheckKeys('cloudOnlyBlocked', 'connect');
const lanChecks = withCheckKeys('cloudOnlyBlocked');

/** Machines tell whole seconds, so less than this is no difference. */
const MACHINE_TIME_STEP_MS = 1000;

/** In these stages the machine is at a job, whose error stays on the screen. */
const ACTIVE_STAGES: readonly MachineState[] = [
  'START_PROCESS',
  'PAUSE_PROCESS',
  'TRANSFERRING',
  'BEFORE_START',
  'WAIT_START',
  'WAIT_PRINT',
  'FRAME_READY',
  'FRAME_WORKING',
];

/** A laser's job as the native screens follow and command it. A command that a check refuses fails. */
export class SabloMaxProcessManager extends BaseProcessManager<SabloMaxDevice> {
  private readonly generator: GcodeGeneratorService;

  constructor(ext: SabloMaxDevice) {
    super(ext);
    const { appDataPath, fileHelper: fs, zqm } = ext;
    // The phone's services can do more than the extensions' contract names.
    this.generator = new GcodeGeneratorService(
      createGeneratorPlatform({ appDataPath, fs, zqm } as unknown as GeneratorHost),
    );
    ext.on('UPDATE_STEP', this.handlePreparingStep, this);
  }

  override destroy(): void {
    super.destroy();
    this.ext.off('UPDATE_STEP', this.handlePreparingStep, this);
  }

  /** The error of the last job goes when the next one is prepared. */
  handlePreparingStep(): void {
    if (!ACTIVE_STAGES.includes(this.state.stage)) this.updateState({ lastError: null });
  }

  override applyProcessingStatus(stage: MachineState, report?: Partial<ProcessingStateSnapshot>): void {
    super.applyProcessingStatus(stage, report);
    if (stage === 'FINISH_PROCESS') this.ext.processor.forgetUpload();
  }

  override resolveTaskId(taskId?: string): string {
    return taskId || currentTaskId(this.ext);
  }

  override async resumeLocalTask(snCode: string): Promise<ProcessingStateSnapshot | undefined> {
    const found = await super.resumeLocalTask(snCode);
    // Until the machine reports again, nobody else knows the job's id, without which an idle moment ends it.
    if (found?.isProcessing) this.ext.realtimeTaskId ||= found.taskId;
    if (this.ext.isInGrave && !this.uploadInFlight) await this.takeMachineTime();
    return found && this.getProcessingState();
  }

  /** The job may have been paused while nobody watched, or be another app's. */
  private async takeMachineTime(): Promise<void> {
    const progress = await this.ext.correctionProcessingTime().catch(() => undefined);
    const elapsedMs = Number((progress as { time?: unknown } | undefined)?.time) * 1000;
    if (!(Math.abs(elapsedMs - this.clock.elapsedMs) > MACHINE_TIME_STEP_MS)) return;
    this.clock.takeUp(elapsedMs);
    this.updateState({ elapsedTimeMs: elapsedMs });
  }

  // The program.

  /** Makes the program of a project's canvas and its frame, or the frame alone. */
  async generateGcodeFromVyx(
    vyxPath: string,
    activeCanvasId: string,
    isWalkBorder = false,
  ): Promise<GenerateResult> {
    const { ext, logger } = this;
    const { id: deviceType, processor } = ext;
    logger.log('generateGcodeFromVyx start', { isWalkBorder, deviceType, canvasId: activeCanvasId });
    await processor.beforeGenerate();
    const processingOptions = { deviceInfo: ext.deviceInfo, canvasInfo: { activeCanvasId } };
    const type = isWalkBorder ? 'walkBorder' : 'all';
    processor.updateWalkBorderGcode('');
    try {
      const result = await processor.programs.generate(
        isWalkBorder ? [borderPath] : [gcodePath, borderPath],
        () => this.generator.generateGcodeByVyx(vyxPath, { deviceType, type, processingOptions }),
      );
      processor.updateWalkBorderGcode(await processor.programs.read(borderPath));
      ext.dataParser = result.dataParser;
      logger.log('generateGcodeFromVyx success');
      return result;
    } catch (error) {
      logger.error('generateGcodeFromVyx failed', error);
      throw error;
    }
  }

  override doEstimatedTime(gcodePath?: string): Promise<number> {
    return this.ext.processor.estimatedTime(gcodePath);
  }

  // Its way to the machine.

  /**
   * With the two callbacks of a soft check, or with the options alone: then a refusal fails the call. The upload
   * itself answers false when a newer one has taken its place.
   */
  uploadGCode(options?: UploadOptions): Promise<boolean>;
  uploadGCode(
    onPass: OnPass<Promise<boolean>>,
    onFail: OnFail,
    options?: UploadOptions,
  ): ReturnType<typeof uploadChecks.runSoft>;
  uploadGCode(first?: OnPass<Promise<boolean>> | UploadOptions, onFail?: OnFail, options?: UploadOptions) {
    const { ext } = this;
    const begin = ext.processor.jobs.announce();
    const upload = (job?: UploadOptions) => this.uploadJob(begin(), job);
    if (typeof first !== 'function') return uploadChecks.run(ext, upload, first);
    return uploadChecks.runSoft(ext, upload, first, onFail!, options);
  }

  private uploadJob(delivery: Delivery, options: UploadOptions = {}): Promise<boolean> {
    const { processor } = this.ext;
    return this.runCommand('uploadGCode', async () => {
      try {
        await this.beginTask();
        const onProgress = (progress: number) => {
          if (delivery.isNewest) this.updateUploadProgress(progress);
          options.onProgress?.(progress);
        };
        await processor.uploadGCodeCore({
          previewPath: 'task/preview.png',
          ...options,
          delivery,
          onProgress,
        });
      } catch (error) {
        this.logger.log('uploadGCode failed before throw', error);
        if (delivery.isNewest) {
          this.endUploadInFlight();
          this.setIsLocalTask(false, 'uploadGCode failed');
        }
        throw error;
      }
      if (!delivery.isNewest) {
        this.logger.log('uploadGCode stale round, skip state commit');
        return false;
      }
      this.endUploadInFlight();
      this.updateState({ uploadProgress: 100 });
      return true;
    });
  }

  /** A repeated job has its program in its last task. */
  private async beginTask(): Promise<void> {
    const { ext, state, logger } = this;
    const source = ext.againProcess ? state.taskId : undefined;
    await ext.genTaskIdApp(source);
    const taskId = currentTaskId(ext);
    const { snCode = '', connected, taskId: reported } = ext.deviceInfo;
    logger.log('uploadGCode after genTaskIdApp', { source: source ?? '', taskId, reported });
    this.resetLifecycleState();
    await this.startUploadingTask({
      taskId,
      instanceId: ext.instanceId,
      snCode,
      isConnected: Boolean(connected),
      elapsedTimeMs: this.state.elapsedTimeMs,
      estimatedTimeSec: this.state.estimatedTimeSec,
    });
  }

  /** Fails when the machine has the job already and does not give it up; the page then goes on showing it. */
  async cancelUploadGCode(): Promise<void> {
    await this.runCommand('cancelUploadGCode', () => this.ext.processor.cancelUploadGCode());
    this.setIsLocalTask(false, 'cancelUploadGCode');
    this.updateState({ uploadProgress: 0, lastError: null });
  }

  // The run.

  startProcess(): Promise<void> {
    return startChecks.run(this.ext, () => {
      this.updateState({ lastError: null });
      return this.runCommand('startProcess', () => this.ext.processor.startProcessCore());
    });
  }

  override pauseProcessing(): Promise<unknown> {
    return linkChecks.run(this.ext, () => super.pauseProcessing());
  }

  override doPauseProcess(): Promise<unknown> {
    return this.ext.processor.pauseProcessingCore();
  }

  /** Whatever becomes of the machine, nothing starts any more that is still on its way. */
  override cancelProcessing(): Promise<unknown> {
    this.ext.processor.withdraw();
    return linkChecks.run(this.ext, () => super.cancelProcessing());
  }

  override doCancelProcess(): Promise<unknown> {
    return this.ext.processor.cancelProcessingCore();
  }

  // Framing.

  async startWalkBorder(program: string): Promise<void> {
    await this.runCommand('startWalkBorder', () => this.ext.processor.startWalkBorder(program));
    this.updateState({ lastError: null });
  }

  async stopWalkBorder(): Promise<void> {
    const stop = () => this.runCommand('stopWalkBorder', () => this.ext.processor.stopWalkBorder());
    await lanChecks.run(this.ext, stop);
    this.stopElapsedTimer();
    this.updateState({ lastError: null });
  }

  /** The frame follows the selection while the machine frames. */
  async realFraming(): Promise<void> {
    const { stage } = this.state;
    if (stage !== 'FRAME_READY' && stage !== 'FRAME_WORKING') return;
    try {
      await this.ext.processor.walkBorderInRealTime();
      this.logger.log('realFraming success');
    } catch (error) {
      this.logger.error('realFraming failed', error);
    }
  }
}
