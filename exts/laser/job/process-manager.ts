import { errorStages } from '@/ext-framework/contract/job-stages';
import type { ProcessingTaskRecord } from '@/ext-framework/contract/task-store';
import type { UploadAttempt } from '@/ext-framework/processing/delivery/upload-attempt';
import { JobProcessManager } from '@/ext-framework/processing/process-manager/job-process-manager';
import type { GenerateResult } from '@/gcode/context';
import { createGeneratorPlatform, type GeneratorHost } from '@/gcode/host';
import { GcodeGeneratorService } from '@/gcode/service';
import { withDeviceChecks } from '../checks/guard';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { currentTaskId } from './job-transfer';
import type { UploadOptions } from './processor';

/** A laser's job as the native screens follow and command it. */
export class SabloMaxProcessManager extends JobProcessManager<SabloMaxDevice, UploadOptions> {
  protected readonly uploadChecks = withDeviceChecks('uploadGCode');
  protected readonly startChecks = withDeviceChecks('startProcess');
  private readonly generator: GcodeGeneratorService;

  constructor(ext: SabloMaxDevice) {
    super(ext);
    const { appDataPath, fileHelper: fs, zqm } = ext;
    // The phone's services have more methods than the extensions' contract names.
    this.generator = new GcodeGeneratorService(
      createGeneratorPlatform({ appDataPath, fs, zqm } as unknown as GeneratorHost),
    );
    ext.on('UPDATE_STEP', this.handlePreparingStep, this);
  }

  override destroy(): void {
    super.destroy();
    this.ext.off('UPDATE_STEP', this.handlePreparingStep, this);
  }

  /** Clears the error of the last job when the next one is prepared. */
  handlePreparingStep(): void {
    if (!errorStages.includes(this.state.stage)) this.updateState({ lastError: null });
  }

  protected override canJobGoOn(): boolean {
    return this.ext.powerFailure.isToldOf;
  }

  protected override takeUpJob(job: ProcessingTaskRecord): void {
    // The machine reports the job's id only later. Without the id, an idle moment would count as the end of the job.
    if (this.state.isProcessing) this.ext.realtimeTaskId ||= job.taskId;
    super.takeUpJob(job);
  }

  // The program.

  /**
   * Makes the program of a project's canvas with its frame, or the frame alone. With `elementIds` only these elements are
   * processed.
   */
  async generateGcodeFromVyx(
    vyxPath: string,
    activeCanvasId: string,
    isWalkBorder = false,
    elementIds: readonly string[] = [],
  ): Promise<GenerateResult> {
    const { ext, logger } = this;
    const { id: deviceType } = ext;
    logger.log('generateGcodeFromVyx start', { isWalkBorder, deviceType, canvasId: activeCanvasId });
    const processingOptions = { deviceInfo: ext.deviceInfo, canvasInfo: { activeCanvasId } };
    const type = isWalkBorder ? 'walkBorder' : 'all';
    const ordered = ext.orders.beginProgram(isWalkBorder ? 'frame' : 'job');
    try {
      const result = await ext.generatePrograms(isWalkBorder, () =>
        this.generator.generateGcodeByVyx(vyxPath, {
          ...{ deviceType, type, processingOptions, elementIds, ordered },
        }),
      );
      // If the order was cancelled while the program was being stored, the job must not be sent next.
      ordered.throwIfAborted();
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

  protected sendJob(upload: UploadAttempt, options: UploadOptions): Promise<unknown> {
    return this.ext.processor.uploadGCodeCore({ ...options, upload });
  }
  protected startJob(taskId?: string): Promise<unknown> {
    return this.ext.processor.startProcessCore(taskId);
  }
  protected ownTaskId(): string {
    return currentTaskId(this.ext);
  }

  // Framing.

  async startWalkBorder(program: string): Promise<void> {
    await this.runCommand('startWalkBorder', () => this.ext.processor.startWalkBorder(program));
    this.updateState({ lastError: null });
  }

  async stopWalkBorder(): Promise<void> {
    await this.runCommand('stopWalkBorder', () => this.ext.processor.stopWalkBorder());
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
