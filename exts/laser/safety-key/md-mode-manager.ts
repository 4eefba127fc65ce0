import { ref, watch } from 'vue';
import { isRecord } from '@/common/records';
import { startLimit } from '@/common/timing';
import { hostPage } from '@/ext-framework/contract/host-page';
import { unpausedStages } from '@/ext-framework/contract/job-stages';
import type { LaserInfo } from '@/ext-framework/contract/laser-info';
import { sendSettings } from '@/ext-framework/core/base/write-settings';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { trackEvent } from '@/ext-framework/core/log/track-event';
import { warnNotStopped } from '@/ext-framework/core/messages/native-warning';
import { hearWhileAsking } from '@/ext-framework/core/reports/ask-together';
import { withDeviceChecks } from '../checks/guard';
import type { LaserWith } from '../device/laser-with';
import { assertStartsAligned } from '../job/job-transfer';
import { seriesErrors } from '../series/errors';
import { askToEnableSafetyKey } from './ask-to-enable';
import { showSafetyAlert } from './safety-alerts';
import { findStartRefusal, parseRecord, type StartRefusal } from './start-checks';

const startChecks = withDeviceChecks('startProcess');
/** The machine itself checks key and door. */
const ignoreKeys = ['flammability', 'usbKeyLock', 'gapClose'];
/** Within this time, in ms, a machine reports that it has stopped. */
const STOP_MS = 3000;

/**
 * The safety-key mode ("MD"): with it on, the machine starts a job only with its key in place and the room's
 * door closed, and everything that fires the laser without a job is switched off.
 */
export class MdModeManager {
  readonly supportMD = ref(false);
  readonly modeEnable = ref(false);
  /** The user is told only once that the door is open, until it closes again. */
  private safetyDoorModalShown = false;
  private readonly stopWatches: (() => void)[];

  constructor(protected readonly ext: LaserWith<'delivery' | 'ensureIdle' | 'reader'>) {
    this.stopWatches = [this.watchMdMode(), this.watchSafetyDoor()];
  }

  get isSupport(): boolean {
    return this.supportMD.value;
  }
  get enableMode(): boolean {
    return this.modeEnable.value;
  }
  get supportAndEnable(): boolean {
    return this.isSupport && this.enableMode;
  }

  /** The buttons that the native process page shows. */
  get renderConfigs() {
    const isOn = this.supportAndEnable;
    return { shouldRenderMDStartButton: isOn, shouldRenderPauseButton: !isOn };
  }

  private watchMdMode(): () => void {
    const { deviceInfo } = this.ext;
    return watch(
      () => deviceInfo.mdMode,
      (mdMode) => {
        this.modeEnable.value = Boolean(mdMode);
      },
      { flush: 'sync' },
    );
  }

  private watchSafetyDoor(): () => void {
    const { deviceInfo } = this.ext;
    let wasClosed = deviceInfo.gapClose;
    return watch(
      () => deviceInfo.gapClose,
      (isClosed) => {
        // After a lost link the state is unknown until the machine was asked, and the door may have been opened meanwhile.
        if (isClosed === undefined) return;
        if (isClosed) this.safetyDoorModalShown = false;
        else if (wasClosed) this.onDoorOpened();
        wasClosed = isClosed;
      },
      { flush: 'sync' },
    );
  }

  private onDoorOpened(): void {
    if (!this.supportAndEnable || !this.ext.isInProcessing || this.safetyDoorModalShown) return;
    this.safetyDoorModalShown = true;
    this.tellStopped('safetyDoor');
  }

  /**
   * Tells the user that the job was stopped, which the machine does by itself. If it wasn't, he is warned: somebody may walk
   * up to a burning laser.
   */
  private tellStopped(kind: 'machineLock' | 'safetyDoor'): void {
    const { ext } = this;
    showSafetyAlert(ext, kind);
    startLimit(STOP_MS, async () => {
      await ext.delivery.hearState();
      if (unpausedStages.includes(ext.deviceInfo.currentStatus ?? '')) warnNotStopped(ext);
    });
  }

  destroy(): void {
    for (const stop of this.stopWatches) stop();
  }

  // Support and mode.

  updateSupport(isSupported: boolean): void {
    this.supportMD.value = isSupported;
  }

  /** Only some editions of a model have the key. The `sku` that the machine tells may be longer than the edition. */
  checkSupportMD(): void {
    const { config, deviceInfo } = this.ext;
    // Some firmware sends a number if it has no edition.
    const edition = String(deviceInfo.sku ?? '');
    this.updateSupport(config.safetyKeySkus.some((sku) => edition.startsWith(sku)));
  }

  updateMode(isEnabled: boolean): void {
    this.ext.updateDeviceInfo({ mdMode: isEnabled });
    this.modeEnable.value = isEnabled;
  }

  /** To be called before this mode forbids something, as another phone may have switched it without a report. */
  async renew(): Promise<void> {
    if (this.isSupport) await this.ext.renewSettings();
  }

  /** For the switch of the settings page. */
  async setMDMode(isEnabled: boolean): Promise<void> {
    const { ext } = this;
    if (!ext.connected) ext.message.info('device.status.please_connect_device');
    else if (ext.isInProcessing) ext.message.info('device.process.device_is_working');
    else if (this.isFocusing) ext.message.warning('device.lr320.focusing_tip');
    // A job may have begun while the user was asked.
    else if (!isEnabled || (await askToEnableSafetyKey(ext))) await this.setMDModeCore(isEnabled);
    await this.refreshMachineLock();
  }

  /** When the mode changes, the machine reads its lock again. */
  private async refreshMachineLock(): Promise<void> {
    const { ext } = this;
    try {
      ext.updateDeviceInfo(await ext.apis!.machineLock!<LaserInfo>());
    } catch (error) {
      ext.logError('MD setMDMode machineLock refresh failed', error);
    }
  }

  /** The same for the native side, which asks the user itself. */
  async setMDModeCore(isEnabled: boolean): Promise<void> {
    if (!this.ext.connected) raiseCommonError(CommonError.DISCONNECTED);
    this.ext.ensureIdle();
    if (this.isFocusing) raiseCommonError(seriesErrors.FOCUSING);
    await this.syncMode(isEnabled);
  }

  private get isFocusing(): boolean {
    return this.ext.deviceInfo.currentStatus === 'AUTOFOCUS';
  }

  /** The mode only changes here after the machine has changed it. */
  async syncMode(mdMode: boolean): Promise<void> {
    if (mdMode) this.assertKnown();
    const { ext } = this;
    const { renew } = await hearWhileAsking(ext, () => sendSettings(ext, { data: { kv: { mdMode } } }));
    this.updateMode(mdMode);
    // Another phone has switched the mode meanwhile, before or after the machine's answer.
    if (renew({ mdMode }).mdMode !== mdMode) void ext.renewSettings();
    trackEvent('switch', { name: 'openMD', value: mdMode });
  }

  /** Old firmware accepts the setting, but doesn't know the mode. */
  private assertKnown(): void {
    if (!this.ext.apis?.mdStartPrint) raiseCommonError(CommonError.OPERATION_FAIL);
  }

  // The start of a job.

  /** Tells the user why the machine refuses, and fails with the code of the refusal. */
  startProcess(taskId?: string): Promise<void> {
    return this.requestStart(({ code, icon, text }) => {
      if (hostPage.KWS) this.ext.emitExtMsg('ext:md:startError', { code });
      else this.ext.message[icon](text);
    }, taskId);
  }

  /** For the native side, which finds its text for the user by the code. */
  startProcessForBridge(): Promise<void> {
    const ordered = this.ext.orders.begin('job');
    const start = async (_: object) => {
      await assertStartsAligned(this.ext);
      ordered.throwIfAborted();
      return this.requestStart();
    };
    return startChecks.run(this.ext, start, { ignoreKeys });
  }

  private async requestStart(onRefused?: (refusal: StartRefusal) => void, taskId?: string): Promise<void> {
    const { apis, delivery } = this.ext;
    // If the request doesn't exist, the start would count as unanswered, and be withdrawn.
    this.assertKnown();
    const start = async () => {
      try {
        await apis!.mdStartPrint!();
      } catch (error) {
        const refusal = findStartRefusal(error);
        if (!refusal) throw error;
        onRefused?.(refusal);
        raiseCommonError(refusal);
      }
    };
    return delivery.start(start, { taskId });
  }

  // What the machine reports.

  handleDeviceCmdParsing(report: unknown): void {
    const { ext } = this;
    const record = typeof report === 'string' ? parseRecord(report) : report;
    if (!isRecord(record)) {
      ext.logError('MD handleDeviceCmdParsing error', report);
      return;
    }
    const { level, module, type } = record;
    if (level === 'notice' && module === 'LASER_HEAD' && type === 'PREPARED') {
      ext.updateDeviceInfo({ laserReady: true });
    }
    if (module === 'MACHINE_LOCK_FOR_MD' && type === 'STOP') this.tellStopped('machineLock');
  }

  showEmergencyStopModal(): void {
    showSafetyAlert(this.ext, 'emergencyStop');
  }

  /** Without an answer the connection fails, as nobody would know whether the machine is safe. */
  async checkEmergencyStopStatus(): Promise<boolean | undefined> {
    const read = this.ext.apis?.getEmergencyStopStatus;
    if (!this.isSupport || !read) return undefined;
    const isStopped = await read<boolean>();
    if (isStopped) this.showEmergencyStopModal();
    return isStopped;
  }

  async checkLaserReady(): Promise<void> {
    const { ext } = this;
    try {
      const laserReady = this.isSupport ? await ext.apis!.getLaserReady!<boolean>() : true;
      ext.updateDeviceInfo({ laserReady });
    } catch (error) {
      ext.logError('MD checkLaserReady error', error);
    }
  }

  // What the mode switches off.

  checkCanOperate(_action?: string): boolean {
    if (!this.supportAndEnable) return true;
    this.ext.message.warning('检测到安全控制钥匙已启动。请关闭安全权限控制功能后再执行流程。');
    return false;
  }

  blockWalkBorder(): boolean {
    if (!this.supportAndEnable) return false;
    this.ext.message.warning('已启用权限控制钥匙，功能被禁用！');
    // Another phone may have switched the mode off, so it is read again for the next tap.
    void this.renew();
    return true;
  }
}

/** On these machines, the mode only forbids the calibrations that engrave. */
export class SabloMaxMdModeManager extends MdModeManager {
  override checkCanOperate(action?: string): boolean {
    const isRestricted = !action || action === 'redBlue' || action === 'focus';
    return !isRestricted || super.checkCanOperate(action);
  }
}
