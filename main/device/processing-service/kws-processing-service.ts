/*
 * Serves the job of the current device: it has programs generated, frames their border, uploads
 * them and steers the run. Generation combines the device's type and info with a generator that is
 * loaded on request, while the other methods go to the `processing` of the device that is current
 * at the call. `uploadGcode` and `cancelUploadGCode` share a record of each attempt, by which a
 * cancelled upload ends without an error. `uploadJob` turns the callbacks of an upload into one
 * outcome.
 */
import { BusinessError } from '@/common/business-error';
import type { Ext } from '@/ext-framework/contract/ext';
import type { ExtProcessing } from '@/ext-framework/contract/processing-services';
import type { GenerateResult } from '@/gcode/context';
import type { GcodeGeneratorService } from '@/gcode/service';
import { createLogger } from '@/main/bridge/logger';
import { accessoriesGcodeOf } from '@/main/device-src-bridge/groups/accessory-gcode';
import type { ProcessingService } from '@/main/shell/bridge-support/page-services';
import { failureText } from '../channel/request-error';
import type { CurrentDeviceHolder } from '../manager/current-device';

const logger = createLogger('[KwsProcessingService]');

const DEFAULT_PROJECT = 'vyxFile.vyx';

export interface ProcessingServiceParts {
  device: Pick<CurrentDeviceHolder, 'ext' | 'extId' | 'deviceInfo'>;
  /** Loaded with the first program that is asked for. */
  loadGenerator(): Promise<Pick<GcodeGeneratorService, 'generateGcodeByVyx'>>;
  getAppDataPath(): string;
}

/** The job of the current device, for the native screens. Without a device there is nothing to do. */
export class KwsProcessingService implements ProcessingService {
  /** The last upload of each device. */
  private readonly uploads = new WeakMap<ExtProcessing, { isCancelled: boolean }>();

  constructor(private readonly parts: ProcessingServiceParts) {}

  async generateGcodeByVyx(path?: string): Promise<GenerateResult> {
    // Type, info and the device asked for its accessories are all read before the first wait, so a
    // change of device meanwhile can't mix two machines in one program.
    const { deviceType, deviceInfo } = this.describeDevice();
    const accessoriesGcode = await accessoriesGcodeOf(this.parts.device.ext.value);
    const generator = await this.parts.loadGenerator();
    // An empty path counts as none and also leads to the default project in the app's data folder.
    return generator.generateGcodeByVyx(path || `${this.parts.getAppDataPath()}/${DEFAULT_PROJECT}`, {
      deviceType,
      type: 'all',
      processingOptions: { deviceInfo: accessoriesGcode ? { ...deviceInfo, accessoriesGcode } : deviceInfo },
    });
  }

  /** Frames on the device that was the current one when the program was asked for. */
  async walkBorder(path: string): Promise<GenerateResult> {
    const { processing } = this;
    const { deviceType, deviceInfo } = this.describeDevice();
    const generator = await this.parts.loadGenerator();
    const result = await generator.generateGcodeByVyx(path, {
      deviceType,
      type: 'walkBorder',
      processingOptions: { deviceInfo },
    });
    await processing?.startWalkBorder(result.border!);
    return result;
  }

  private describeDevice() {
    const { extId, deviceInfo } = this.parts.device;
    // The info is copied, so that adding to it leaves the device's own record alone. Without info
    // the result is an empty object, and an empty id becomes undefined.
    return { deviceType: extId.value || undefined, deviceInfo: { ...deviceInfo.value } };
  }

  private get processing(): ExtProcessing | undefined {
    return this.parts.device.ext.value?.processing;
  }

  async stopWalkBorder(): Promise<void> {
    await this.processing?.stopWalkBorder();
  }

  async estimatedTime(): Promise<number | undefined> {
    return this.processing?.estimatedTime();
  }

  /** Completes when the job is on the device, or when the user has cancelled its upload. */
  async uploadGcode(): Promise<void> {
    const ext = this.parts.device.ext.value;
    if (!ext?.processing) return;
    // Every upload gets its own record. If a second one starts on the same device, a cancel marks
    // the second, and the first still reports its errors.
    const attempt = { isCancelled: false };
    this.uploads.set(ext.processing, attempt);
    try {
      await uploadJob(ext);
    } catch (error) {
      logger.error('uploadGcode error', failureText(error));
      if (!attempt.isCancelled) throw error;
    }
  }

  async cancelUploadGCode(): Promise<void> {
    const { processing } = this;
    if (!processing) return;
    const attempt = this.uploads.get(processing);
    // Marked before the device is told, because the upload may fail while the cancel is still
    // running and must find the mark by then.
    if (attempt) attempt.isCancelled = true;
    await processing.cancelUploadGCode();
  }

  async pauseProcess(): Promise<void> {
    await this.processing?.pauseProcess();
  }

  async continueProcess(): Promise<void> {
    await this.processing?.restartProcess();
  }

  async cancelProcess(): Promise<void> {
    await this.processing?.cancelProcess();
  }
}

/** A refused check comes as a mere status, and an upload whose page was left ends without a word. */
async function uploadJob(ext: Ext): Promise<void> {
  const { processing } = ext;
  // Asked before the upload starts, since the success callback uses it without waiting. Without an
  // estimate, -1 is passed on.
  const seconds = (await processing.estimatedTime()) ?? -1;
  let isUploaded = false;
  let refusedBy: string | undefined;
  // The progress is a fraction: 0.256 is logged as 25.60%, and 1.2 is capped at 100.00%.
  const upload = processing.uploadGCode(
    (fraction) => logger.log('uploadGcode progress', `${Math.min(fraction * 100, 100).toFixed(2)}%`),
    () => {
      isUploaded = true;
      processing.updateTotalTime(seconds);
    },
    (status) => {
      logger.log('uploadGcode checkStatus', status);
      if (status !== 'success') refusedBy = status;
    },
  );
  await upload.catch((error) => {
    // After a refusal the rejection is dropped, because the status noted above tells more and is
    // thrown below.
    if (!refusedBy) throw error;
  });
  // Comes before the check of `isUploaded`, or a refusal would be reported as an upload that
  // merely ended. A status without a code of its own serves as the code.
  if (refusedBy) {
    const code = ext.resolveCheckCode(refusedBy) ?? refusedBy;
    throw new BusinessError(code, `device check failed: ${code}`);
  }
  if (!isUploaded) throw new Error('the upload ended before the job was on the device');
}
