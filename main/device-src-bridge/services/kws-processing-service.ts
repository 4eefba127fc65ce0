import { BusinessError } from '@/common/business-error';
import { failureRecord } from '@/common/failure-text';
import type { Ext } from '@/ext-framework/contract/ext';
import { orderEndOf } from '@/ext-framework/contract/orders';
import type { GenerateResult } from '@/gcode/context';
import type { GcodeGeneratorService } from '@/gcode/service';
import { createLogger } from '@/main/bridge/logger';
import { checkCodeOf } from '@/main/device-src-bridge/core/errors';
import type { ProcessingService } from '@/main/device-src-bridge/core/page-services';
import { accessoriesGcodeOf } from '@/main/device-src-bridge/groups/accessory-gcode';
import type { CurrentDeviceHolder } from '../../device/manager/current-device';

const logger = createLogger('[KwsProcessingService]');

const DEFAULT_PROJECT = 'vyxFile.vyx';

export interface ProcessingServiceParts {
  device: Pick<CurrentDeviceHolder, 'ext' | 'extId'>;
  /** Loaded when the first program is needed. */
  loadGenerator(): Promise<Pick<GcodeGeneratorService, 'generateGcodeByVyx'>>;
  getAppDataPath(): string;
  /** Notes that the last program was made for no machine. */
  disownProgram(): Promise<void>;
}

/** The job of the current device, for the native screens. Without a device its commands fail. */
export class KwsProcessingService implements ProcessingService {
  constructor(private readonly parts: ProcessingServiceParts) {}

  async generateGcodeByVyx(path?: string): Promise<GenerateResult> {
    const { deviceType } = this;
    const ext = this.parts.device.ext.value;
    const ordered = ext?.orders.beginProgram('job');
    const accessoriesGcode = await accessoriesGcodeOf(ext);
    const generator = await this.parts.loadGenerator();
    const generate = () =>
      generator.generateGcodeByVyx(path || `${this.parts.getAppDataPath()}/${DEFAULT_PROJECT}`, {
        deviceType,
        type: 'all',
        ordered,
        processingOptions: {
          deviceInfo: { ...ext?.deviceInfo, ...(accessoriesGcode ? { accessoriesGcode } : undefined) },
        },
      });
    const result = await (ext ? ext.generatePrograms(false, generate) : generate());
    if (!ext) await this.parts.disownProgram();
    // The job may have been cancelled while its program was being stored, and would be sent next.
    ordered?.throwIfAborted();
    return result;
  }

  /** Frames on the device that was the current one when the call was made. */
  async walkBorder(path: string): Promise<GenerateResult> {
    const { ext, deviceType } = this;
    const cancelled = ext.orders.begin('frame');
    const generator = await this.parts.loadGenerator();
    const result = await ext.generatePrograms(true, () =>
      generator.generateGcodeByVyx(path, {
        deviceType,
        type: 'walkBorder',
        ordered: cancelled,
        processingOptions: { deviceInfo: { ...ext.deviceInfo } },
      }),
    );
    cancelled.throwIfAborted();
    await ext.processing.startWalkBorder(result.border!);
    return result;
  }

  private get deviceType(): string | undefined {
    return this.parts.device.extId.value || undefined;
  }

  /** Throws without a device, so that a command which reaches no machine doesn't seem to succeed. */
  private get ext(): Ext {
    const ext = this.parts.device.ext.value;
    if (!ext) throw new BusinessError('NO_ACTIVE_DEVICE', 'no active device');
    return ext;
  }

  async stopWalkBorder(): Promise<void> {
    await this.ext.processing.stopWalkBorder();
  }

  /** Undefined if the time is unknown, as without a job. */
  async estimatedTime(): Promise<number | undefined> {
    try {
      const seconds = await this.parts.device.ext.value?.processing.estimatedTime();
      // A negative number means unknown.
      return Number(seconds) >= 0 ? seconds : undefined;
    } catch (error) {
      logger.error('estimatedTime error', failureRecord(error));
      return undefined;
    }
  }

  /** Resolves when the job is on the device. */
  async uploadGcode(): Promise<void> {
    const { ext } = this;
    try {
      const cancelled = ext.orders.begin('job');
      // Not awaited here: for a large program it takes long, and meanwhile the native side might store another machine's
      // program.
      const estimated = this.estimatedTime();
      // If the user cancels at the same moment, nothing is uploaded.
      await Promise.resolve();
      cancelled.throwIfAborted();
      await uploadJob(ext, cancelled, estimated);
    } catch (error) {
      logger.error('uploadGcode error', failureRecord(error));
      throw error;
    }
  }

  async cancelUploadGCode(): Promise<void> {
    await this.ext.processing.cancelUploadGCode();
  }

  async pauseProcess(): Promise<void> {
    await this.ext.processing.pauseProcess();
  }

  async continueProcess(): Promise<void> {
    const { ext } = this;
    try {
      await ext.processing.restartProcess();
    } catch (error) {
      const code = checkCodeOf(ext, error);
      throw code ? checkFailure(code) : error;
    }
  }

  async cancelProcess(): Promise<void> {
    await this.ext.processing.cancelProcess();
  }
}

/** The native screens find their text for the user by the code. */
const checkFailure = (code: string) => new BusinessError(code, `device check failed: ${code}`);

/**
 * Throws if a check refuses, which the extension reports only as a status, and if the upload ends without having succeeded.
 */
async function uploadJob(
  ext: Ext,
  cancelled: AbortSignal,
  estimated: Promise<number | undefined>,
): Promise<void> {
  const { processing } = ext;
  let isUploaded = false;
  let refusedBy: string | undefined;
  const upload = processing.uploadGCode(
    (fraction) => logger.log('uploadGcode progress', `${Math.min(fraction * 100, 100).toFixed(2)}%`),
    () => {
      isUploaded = true;
      void estimated.then((seconds = -1) => processing.updateTotalTime(seconds));
    },
    (status) => {
      logger.log('uploadGcode checkStatus', status);
      if (status !== 'success') refusedBy = status;
    },
    { hasNoPage: true },
  );
  await upload.catch((error) => {
    if (!refusedBy) throw orderEndOf(error, cancelled) ?? error;
  });
  if (refusedBy) {
    throw checkFailure(ext.resolveCheckCode(refusedBy) ?? refusedBy);
  }
  if (!isUploaded) throw new Error('the upload ended before the job was on the device');
  if (cancelled.aborted) await processing.cancelProcess();
  cancelled.throwIfAborted();
}
