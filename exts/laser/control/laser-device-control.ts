import { ref } from 'vue';
import { hasPassed, singleFlight, sleep } from '@/common/timing';
import { CommonError, isCommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { isAtWork } from '@/ext-framework/core/job/processing-state';
import { trackEvent } from '@/ext-framework/core/log/track-event';
import { tellUntilAnswered } from '@/ext-framework/core/runs/tell-until-answered';
import { askByEveryRoad } from '@/ext-framework/processing/delivery/roads';
import { userConfirmsAtRest } from '@/ext-framework/widgets/user-confirms';
import { MAX_POINTER_POWER } from '../api/answers';
import type { LaserOffsets } from '../calibration/calibration-record';
import { withCheckKeys, withDeviceChecks } from '../checks/guard';
import { deviceErrorDescriptors } from '../series/alarms';
import { seriesErrors } from '../series/errors';
import { ZAxis } from './z-axis';

const HAND_FOCUS_MS = 60_000;
/** How long a running auto focus may take to stop. */
const AUTO_FOCUS_STOP_MS = 3000;
const POLL_MS = 50;
const RETRY_MS = 200;
const SETTLE_MS = 300;

const focusChecks = withCheckKeys('connect', 'isWorking', 'focus', 'measure', 'zAxisAbnormality');
const resetChecks = withCheckKeys('connect', 'isWorking', 'zAxisAbnormality');
const flameAlarmChecks = withDeviceChecks('openFlameAlarm');

/** What a laser is told directly, beside its jobs: head, pointer lights and single settings. */
export class LaserDeviceControl extends ZAxis {
  /** Tells what may happen when the head goes down. */
  resetTipKey = 'device.lr320.z_reset';
  /** Says "timeOut" when a move by hand takes too long. */
  readonly handFocusLoadingRef = ref<'true' | 'false' | 'timeOut'>('false');
  handFocusTimeOutId?: ReturnType<typeof setTimeout>;
  /** What the blue laser was told last. */
  private lastPower?: object;

  // The height of the head, as the user sets it.

  get handFocusLoading(): boolean {
    return this.handFocusLoadingRef.value !== 'false';
  }
  private set handFocusLoading(isLoading: boolean) {
    this.handFocusLoadingRef.value = isLoading ? 'true' : 'false';
    if (!isLoading) clearTimeout(this.handFocusTimeOutId);
  }

  /** To a material of that thickness. A running auto focus ends first. */
  handFocus(thickness: number, showsMessage = true): Promise<true> {
    return focusChecks.run(this.ext, async () => {
      const { ext } = this;
      if (this.handFocusLoading) raiseCommonError(seriesErrors.FOCUSING);
      const wasAutoFocusing = Boolean(ext.deviceInfo.autoFocusLoading);
      this.handFocusLoading = true;
      this.watchHandFocus();
      const assertWanted = this.watchStop();
      try {
        if (wasAutoFocusing) await this.endAutoFocus();
        assertWanted();
        await this.moveByHand(thickness, wasAutoFocusing);
      } catch (error) {
        this.logger.error('handFocus error', error);
        raiseCommonError(seriesErrors.FOCUS_FAIL);
      } finally {
        this.handFocusLoading = false;
      }
      if (showsMessage) this.tellMeasured('device.measure_guide.auto_measurement_success');
      return true as const;
    });
  }

  private watchHandFocus(): void {
    clearTimeout(this.handFocusTimeOutId);
    this.handFocusTimeOutId = setTimeout(() => {
      if (this.handFocusLoading) this.handFocusLoadingRef.value = 'timeOut';
    }, HAND_FOCUS_MS);
  }

  private async endAutoFocus(): Promise<void> {
    this.ext.emit('FOCUS_STOPED', { info: 'Button' });
    const start = Date.now();
    while (this.ext.deviceInfo.autoFocusLoading && !hasPassed(AUTO_FOCUS_STOP_MS, start))
      await sleep(POLL_MS);
  }

  /** The end of an auto focus before it may pass for the end of the move. */
  private async moveByHand(thickness: number, wasAutoFocusing: boolean): Promise<void> {
    const assertWanted = this.watchStop();
    try {
      await this.controlZ(thickness, HAND_FOCUS_MS);
    } catch (error) {
      const isStale = wasAutoFocusing && isCommonError(error) && error.code === 'FOCUS_STOPED';
      if (!isStale) throw error;
      this.logger.info('ignore stale auto focus stop before handFocus retry');
      await sleep(RETRY_MS);
      assertWanted();
      await this.controlZ(thickness, HAND_FOCUS_MS);
    }
  }

  tellMeasured(text: string): void {
    const options = { duration: 3000, keepAliveOnHover: true };
    this.ext.showMessage({ key: 'autoMeasure', type: 'success', contentI18nKey: text, options });
  }

  /** Asks first, since the head goes down to the bed. Answers nothing when the user would rather not. */
  reset(): Promise<true | undefined> {
    return resetChecks.run(this.ext, async () => {
      const { t } = this.ext.appContext;
      const isWanted = await userConfirmsAtRest(this.ext, {
        title: t('device.lr320.rest_note'),
        message: t(this.resetTipKey),
        confirmButtonText: t('device.lr320.rest_confirm'),
        cancelButtonText: t('device.lr320.rest_cancel'),
      });
      if (!isWanted) return undefined;
      await this.startReset();
      return true as const;
    });
  }

  /** Tells the user how it went; only its checks can fail it. Who asks for it while it runs waits for the same. */
  startReset(showsFeedback = true): Promise<void> {
    return resetChecks.run(this.ext, () => this.resetWithFeedback(showsFeedback));
  }

  private readonly resetWithFeedback = singleFlight(async (showsFeedback: boolean): Promise<void> => {
    const { ext } = this;
    if (showsFeedback) ext.updateDeviceInfo({ zResetLoading: true, zResetFail: false });
    try {
      // One that has only just begun has not changed the machine's mode yet.
      if (ext.deviceInfo.currentStatus === 'AUTOFOCUS' || ext.deviceInfo.autoFocusLoading) {
        const ended = this.endFocus();
        const assertWanted = this.watchStop();
        await ended;
        await sleep(SETTLE_MS);
        assertWanted();
      }
      await this.resetZ();
      if (showsFeedback) ext.message.success('device.lr320.reset_success');
    } catch (error) {
      this.logger.error('resetZ error', error);
      ext.updateDeviceInfo({ zResetFail: true });
      // One that was stopped has met nothing in its way.
      const isStopped = isCommonError(error) && error.code === seriesErrors.FOCUS_INTERRUPT.code;
      if (showsFeedback && !isStopped) {
        // Another phone's job was quicker, and nobody reaches in for what is in its way.
        const text = ext.isInUse ? 'device.process.device_is_working' : 'device.lr320.z_reset_fail';
        ext.showMessage({ key: 'resetZFail', contentI18nKey: text, type: 'warning' });
      }
      if (ext.errorStatus.zAxisAbnormality) ext.onReceiveError(deviceErrorDescriptors(ext).zAxisAbnormality);
    } finally {
      if (showsFeedback) ext.updateDeviceInfo({ zResetLoading: false });
    }
  });

  /** Whoever has begun it. */
  async endFocus(): Promise<void> {
    await this.stopZ();
    // A job or frame that has begun meanwhile would pass for ended.
    if (!this.ext.isInProcessing) await this.changeMode('P_IDLE');
  }

  // Pointer lights.

  /** With the safety key in use the lights stay as they are, and a job that burns would lose its own. */
  async switchLaser(isOn: boolean): Promise<void> {
    const { ext } = this;
    if (ext.md?.supportAndEnable || ext.orders.isSending('job') || isAtWork(ext)) return;
    await Promise.all([this.controlRedLed(isOn), this.setBlueLaserHeadPower(isOn ? this.pointerPower : 0)]);
  }

  lightBluePointer(): Promise<unknown> {
    return this.setBlueLaserHeadPower(this.pointerPower);
  }

  setBlueLaserHeadPower(value = 0): Promise<unknown> {
    const { ext } = this;
    const request = { data: { action: 'power', ctrl: 'set', value } };
    this.lastPower = request;
    if (value) return ext.apis!.controlLaserHead!(request);
    // A job or frame that has begun since needs it.
    const isWanted = () => this.lastPower === request && !ext.orders.isSending() && !ext.isInProcessing;
    // Standing still it burns, also while the LAN is silent.
    return tellUntilAnswered(() => askByEveryRoad(ext, 'controlLaserHead', request), isWanted);
  }

  controlRedLed(isOn: boolean): Promise<unknown> {
    return this.ext.apis!.controlLed!({ data: { action: isOn ? 'on' : 'off', index: 0 } });
  }

  /** Lights the blue pointer there, in mm. */
  async setBlueLightPosition({ x, y }: { x: number; y: number }, signal?: AbortSignal): Promise<void> {
    const { command } = this.ext.apis!;
    signal?.throwIfAborted();
    await command!({ params: { cmd: `G0X${x}Y${y}F60000` } });
    await sleep(SETTLE_MS);
    signal?.throwIfAborted();
    await command!({ params: { cmd: `M3S${this.pointerPower}` } });
    await sleep(SETTLE_MS);
  }

  private get pointerPower(): number {
    const { subType, deviceInfo } = this.ext;
    const isClosed = subType === '001';
    // An "M3S" without a number would light it with whatever power it had last.
    const power = Math.max(Number(isClosed ? deviceInfo.safePower : deviceInfo.focusPower) || 0, 0);
    return isClosed ? Math.min(power, MAX_POINTER_POWER) : power;
  }

  // Single settings.

  /** How far each beam is off; nothing clears the offsets. */
  async setLaserOffset({
    redX = 0,
    redY = 0,
    blueX = 0,
    blueY = 0,
  }: Partial<LaserOffsets> = {}): Promise<void> {
    const isUv = this.ext.config.laserType.includes('UV');
    const first = isUv ? 'laserOffsetUv' : 'laserOffsetRed';
    const kv = {
      [first]: `M531X${redX}Y${redY}${isUv ? 'P' : 'R'}`,
      laserOffsetBlue: `M531X${blueX}Y${blueY}B`,
    };
    await this.ext.apis!.setUserConfigs!({ data: { kv } });
    this.ext.updateDeviceInfo({ [first]: { x: redX, y: redY }, laserOffsetBlue: { x: blueX, y: blueY } });
  }

  powerResume(): void {
    this.ext.powerFailure.offer();
  }

  /** Shown as on once the machine says so. */
  openFlameAlarm(): Promise<void> {
    return flameAlarmChecks.run(this.ext, async () => {
      const { ext } = this;
      trackEvent('dialogOperation', { name: 'safetyWarn', type: 'enableFire' });
      const { deviceSettings } = ext;
      const isTaken = await deviceSettings.updateDeviceConfigKV(deviceSettings.flameAlarmOn);
      if (!isTaken) raiseCommonError(CommonError.OPERATION_FAIL);
      ext.updateDeviceInfo({ flameLevelHLSelect: 0 });
      const text = 'app_v2_2.fire_detection_enabled';
      ext.showMessage({ key: text, contentI18nKey: text, type: 'success', options: { duration: 5000 } });
    });
  }

  /** Nobody is there to watch the head any more. */
  dispose(): void {
    clearTimeout(this.handFocusTimeOutId);
    if (this.isMoving) this.leaveHead();
  }
}
