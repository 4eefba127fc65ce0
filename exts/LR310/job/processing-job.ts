import { failureText } from '@/common/failure-text';
import { isRecord } from '@/common/records';
import { askTwice, sleep } from '@/common/timing';
import { isOrderLapsed, isOrderWithdrawn } from '@/ext-framework/contract/orders';
import { isCloudOnlyLink } from '@/ext-framework/core/checks/common-check-rules';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { UnansweredError } from '@/ext-framework/core/errors/order-failures';
import { assertMayBegin, assertStillFree } from '@/ext-framework/processing/delivery/assert-still-free';
import type { OnWhole } from '@/ext-framework/processing/delivery/job-requests';
import type { UploadAttempt } from '@/ext-framework/processing/delivery/upload-attempt';
import { LR310_BRIDGE_ERRORS } from '../bridge-errors';
import { isLidInTheWay, lidOpened, seriesCheckCodeMap } from '../checks';
import type { Lr310Ext } from '../device/lr310-ext';
import { toFlag } from '../device/settings';
import type { FrameProgram } from '../wire/command-port';
import { deviceGate, probeDeviceReadiness } from '../wire/device-checks';
import { needsPreheat, readJob } from './gcode-text';

const FRAMING = 'frame_working';
const FRAME_STOP_POLL_MS = 500;
const FRAME_STOP_POLLS = 20;
const WARM_POLL_MS = 3000;
/** The machine's code while it is still receiving the file before. */
const RECEIVER_BUSY = -6;

export interface UploadResult {
  success: boolean;
  code?: string;
  failedKey?: 'gapClose';
}

export interface JobRequest {
  gcodePath: string;
  taskId?: string;
  autoStart?: boolean;
  ignoredKeys?: readonly string[];
}

interface SentJob {
  gcode: Blob;
  taskId: string;
  autoStart: boolean;
  mayBeOpen: boolean;
}

const lidRefusal: UploadResult = {
  success: false,
  failedKey: 'gapClose',
  code: seriesCheckCodeMap.gapClose,
};

/** If the phone has no task for the job, the time identifies it. */
export const generateLocalTaskId = (extId: string, snCode = '') =>
  [extId, snCode, Date.now()].filter(Boolean).join('_');

/** Sends programs of the native side to the machine. */
export class Lr310ProcessingJob {
  private inflight?: UploadAttempt;
  /** The task that the machine had named when its laser was told to warm up for the job on its way. */
  private taskBeforeHeat?: string;

  constructor(private readonly ext: Lr310Ext) {}

  /** While it warms up, the machine may name its last task for the first time. */
  get isWarmingAhead(): boolean {
    return this.taskBeforeHeat === '' || this.taskBeforeHeat === this.ext.delivery.taskAtWork;
  }

  /** Answers why an upload would be refused, and changes nothing. */
  async precheckUpload({
    ignoredKeys = [],
  }: {
    ignoredKeys?: readonly string[];
  } = {}): Promise<UploadResult> {
    const { ext } = this;
    const refuse = ({ code }: { code: string }): UploadResult => ({ success: false, code });
    if (!ext.connected) return refuse(LR310_BRIDGE_ERRORS.DEVICE_NOT_CONNECTED);
    if (isCloudOnlyLink(ext)) return refuse(CommonError.CLOUD_ONLY);
    if (ext.addonStatus.UsbKeyLockStatus === false) return refuse(CommonError.NO_KEY_LOCK);
    const { ready, mode } = await probeDeviceReadiness(ext);
    // A frame is no obstacle, as the upload ends it first.
    if (!ready && mode !== FRAMING) {
      return refuse(mode === 'error' ? LR310_BRIDGE_ERRORS.DEVICE_ERROR : LR310_BRIDGE_ERRORS.DEVICE_BUSY);
    }
    return (await this.refusesLid(ignoredKeys)) ? lidRefusal : { success: true };
  }

  private async refusesLid(ignoredKeys: readonly string[]): Promise<boolean> {
    return !ignoredKeys.includes('gapClose') && (await isLidInTheWay(this.ext));
  }

  /** A newer upload or a cancel ends this one at any step. */
  async uploadJob({
    gcodePath,
    taskId,
    autoStart = false,
    ignoredKeys = [],
  }: JobRequest): Promise<UploadResult> {
    const { ext } = this;
    const upload = ext.delivery.beginJob();
    this.inflight = upload;
    try {
      // Read now, as whatever is prepared later is another job.
      const gcode = await readJob(ext, gcodePath);
      await this.stopFramingFirst(upload);
      upload.throwIfCancelled();
      await deviceGate(ext, { tag: 'processing-upload', requiresLocal: true, checkUsbKeyLock: true });
      if (await this.refusesLid(ignoredKeys)) return lidRefusal;
      if (!gcode) raiseCommonError(LR310_BRIDGE_ERRORS.GCODE_FILE_UNAVAILABLE);
      const needPreheat = await needsPreheat(gcode);
      upload.throwIfCancelled();
      await this.applyPreheat(needPreheat);
      upload.throwIfCancelled();
      const mayBeOpen = ignoredKeys.includes('gapClose');
      await this.send(upload, { gcode, autoStart, mayBeOpen, taskId: taskId || this.ownTaskId() });
      return { success: true };
    } catch (error) {
      if (!upload.isNewest) throw error;
      if (this.isWarmingAhead) void this.askUntilCool();
      ext.logError('[processing-upload] failed', failureText(error));
      throw toBridgeFailure(error);
    } finally {
      if (this.inflight === upload) this.inflight = undefined;
      if (upload.isNewest) this.taskBeforeHeat = undefined;
    }
  }

  private async send(upload: UploadAttempt, { gcode, taskId, autoStart, mayBeOpen }: SentJob): Promise<void> {
    const { delivery, deviceCommandPort: port, processManager } = this.ext;
    const checked =
      (onOrder: OnWhole): OnWhole =>
      (moment) => {
        assertStillFree(this.ext);
        this.taskBeforeHeat = undefined;
        if (autoStart) {
          assertMayBegin(this.ext, upload);
          this.assertMayStart(mayBeOpen);
        }
        onOrder(moment);
      };
    this.ext.updateDeviceInfo({ taskId });
    processManager.beginUploadLifecycle(taskId);
    try {
      await delivery.transferJob(upload, taskId, (onOrder) =>
        port.uploadJob({
          gcode,
          taskId,
          autoStart,
          onOrder: checked(onOrder),
          signal: upload.signal,
          onProgress: (fraction) => upload.isNewest && processManager.advanceUploadProgress(fraction),
        }),
      );
    } catch (error) {
      if (upload.isNewest) processManager.abortUploadLifecycle();
      throw error;
    }
    if (upload.isNewest) processManager.completeUploadLifecycle();
  }

  /**
   * Called right before the order, as somebody may have opened the lid since the checks. A job that fails after it would
   * stay on the machine.
   */
  assertMayStart(mayBeOpen = false): void {
    const { addonStatus, deviceInfo } = this.ext;
    if (addonStatus.UsbKeyLockStatus === false) raiseCommonError(CommonError.NO_KEY_LOCK);
    const isOpen = addonStatus.gapStatus === true && toFlag(deviceInfo.gapCheck) !== false;
    if (isOpen && !mayBeOpen) raiseCommonError(lidOpened);
  }

  /** Answers whether an upload was on its way. */
  abortInflightUpload(reason: string): boolean {
    const { inflight } = this;
    this.inflight = undefined;
    inflight?.cancel(new Error(`the upload was ended: ${reason}`));
    return inflight !== undefined;
  }

  startWalkBorder({ gcode, loop }: FrameProgram): Promise<void> {
    return this.ext.frame.start(gcode, { loop });
  }

  /** If the frame doesn't end in time, the check after this refuses the upload. */
  private async stopFramingFirst(upload: UploadAttempt): Promise<void> {
    const { ext } = this;
    const port = ext.deviceCommandPort;
    const isFraming = async () => (await port.getMachineStatus()).mode.toLowerCase() === FRAMING;
    try {
      if (!(await isFraming())) return;
      await port.stopWalkBorder();
      for (let poll = 1; poll <= FRAME_STOP_POLLS && !upload.isCancelled; poll++) {
        await sleep(FRAME_STOP_POLL_MS);
        if (await isFraming()) continue;
        ext.logInfo('[processing-upload] framing ended after', poll * FRAME_STOP_POLL_MS, 'ms');
        return;
      }
    } catch (error) {
      ext.logInfo('[processing-upload] framing not stopped', failureText(error));
    }
  }

  /** Has the machine warm up its infrared laser before the job. */
  private async applyPreheat(needPreheat: boolean): Promise<void> {
    const { ext } = this;
    const port = ext.deviceCommandPort;
    // The laser may still be warming up for the upload that this one replaces.
    this.taskBeforeHeat = needPreheat || this.isWarmingAhead ? ext.delivery.taskAtWork : undefined;
    const log = (error: unknown) => ext.logInfo('[processing-upload] preheat', failureText(error));
    // A cold laser would mark the first parts too faintly.
    await askTwice(() => port.setDeviceConfigs({ needPreheat })).catch(log);
    if (needPreheat) await port.setLightSource('red').catch(log);
  }

  /** After a failed job, the machine doesn't report when its laser stops warming up. */
  private async askUntilCool(): Promise<void> {
    const { ext } = this;
    const isWarm = () => ext.connected && ext.deviceInfo.currentStatus === 'HEAT_STARTED';
    for (; isWarm(); await sleep(WARM_POLL_MS)) ext.emit('STATE_DOUBTED', 0);
  }

  private ownTaskId(): string {
    const { taskManager, deviceInfo, id } = this.ext;
    const { snCode } = deviceInfo;
    return taskManager.getTask(snCode ?? '')?.id || generateLocalTaskId(id, snCode);
  }
}

/** The native screens know failures by their code. */
function toBridgeFailure(error: unknown): unknown {
  const { code, data } = isRecord(error) ? error : {};
  if (code === RECEIVER_BUSY || (isRecord(data) && data.code === RECEIVER_BUSY)) {
    const { code: busy, msg } = LR310_BRIDGE_ERRORS.DEVICE_BUSY;
    return { code: busy, message: msg };
  }
  if (code !== undefined || isOrderWithdrawn(error)) return error;
  const { code: failed, msg } = LR310_BRIDGE_ERRORS.UPLOAD_JOB_FAILED;
  // These say that the machine may still begin, or why it doesn't, which the user has to know.
  const isTold = error instanceof UnansweredError || isOrderLapsed(error);
  return { code: failed, message: isTold ? error.message : msg };
}
