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

/** Direct orders to a laser, apart from its jobs: for the head, the pointer lights and single settings. */
export class LaserDeviceControl extends ZAxis {
  /** The text that warns of what may happen when the head goes down. */
  resetTipKey = 'device.lr320.z_reset';
  /** Says "timeOut" when a move by hand takes too long. */
  readonly handFocusLoadingRef = ref<'true' | 'false' | 'timeOut'>('false');
  handFocusTimeOutId?: ReturnType<typeof setTimeout>;
  /** The last power order for the blue laser. */
  private lastPower?: object;

  // The height of the head, as the user sets it.

  get handFocusLoading(): boolean {
    return this.handFocusLoadingRef.value !== 'false';
  }
  private set handFocusLoading(isLoading: boolean) {
    this.handFocusLoadingRef.value = isLoading ? 'true' : 'false';
    if (!isLoading) clearTimeout(this.handFocusTimeOutId);
  }

  /** Focuses on a material of that thickness. A running auto focus is ended first. */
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

  /** Moves the head. Tries again if the end of the auto focus before it was taken for the end of this move. */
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

  /** Asks the user first, as the head goes down to the bed. Undefined when he declines. */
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

  /**
   * Homes the head and tells the user how it went; only the checks can make it fail. Callers that come meanwhile share the
   * run.
   */
  startReset(showsFeedback = true): Promise<void> {
    return resetChecks.run(this.ext, () => this.resetWithFeedback(showsFeedback));
  }

  private readonly resetWithFeedback = singleFlight(async (showsFeedback: boolean): Promise<void> => {
    const { ext } = this;
    if (showsFeedback) ext.updateDeviceInfo({ zResetLoading: true, zResetFail: false });
    try {
      // A focus that has only just begun has not changed the machine's mode yet.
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
      // A reset that was stopped has not met an obstacle.
      const isStopped = isCommonError(error) && error.code === seriesErrors.FOCUS_INTERRUPT.code;
      if (showsFeedback && !isStopped) {
        // If a job of another phone came first, the user must not reach into the machine to look for an obstacle.
        const text = ext.isInUse ? 'device.process.device_is_working' : 'device.lr320.z_reset_fail';
        ext.showMessage({ key: 'resetZFail', contentI18nKey: text, type: 'warning' });
      }
      if (ext.errorStatus.zAxisAbnormality) ext.onReceiveError(deviceErrorDescriptors(ext).zAxisAbnormality);
    } finally {
      if (showsFeedback) ext.updateDeviceInfo({ zResetLoading: false });
    }
  });

  /** Ends a focus, whoever has begun it. */
  async endFocus(): Promise<void> {
    await this.stopZ();
    // A job or frame that has begun meanwhile must not be ended by the change of mode.
    if (!this.ext.isInProcessing) await this.changeMode('P_IDLE');
  }

  // Pointer lights.

  /** Does nothing while the safety key is in use, nor during a job, whose own laser would be switched off. */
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
    // Not repeated once a job or frame has begun, which needs the laser.
    const isWanted = () => this.lastPower === request && !ext.orders.isSending() && !ext.isInProcessing;
    // Repeated until the machine answers, even if the LAN is silent: a laser that stands still burns the material.
    return tellUntilAnswered(() => askByEveryRoad(ext, 'controlLaserHead', request), isWanted);
  }

  controlRedLed(isOn: boolean): Promise<unknown> {
    return this.ext.apis!.controlLed!({ data: { action: isOn ? 'on' : 'off', index: 0 } });
  }

  /** Lights the blue pointer at this place, in mm. */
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
    // Without a number, "M3S" would light the laser with the power that it had last.
    const power = Math.max(Number(isClosed ? deviceInfo.safePower : deviceInfo.focusPower) || 0, 0);
    return isClosed ? Math.min(power, MAX_POINTER_POWER) : power;
  }

  // Single settings.

  /** Sets how far each beam is off. Without values the offsets are cleared. */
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

  /** Shown as on only when the machine has reported it. */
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

  /** The user leaves, so nobody watches the head any more: it is stopped. */
  dispose(): void {
    clearTimeout(this.handFocusTimeOutId);
    if (this.isMoving) void this.leaveHead();
  }
}
