import { actionGuards } from '../checks/guards';
import { updateDeviceConfig } from '../settings/config-writer';
import { track } from '../track';
import { toBrightness } from './fennow-info';
import { FennowMotion } from './fennow-motion';

export const FlameLevel = { CLOSE: 0, LOW: 1, MID: 2, HIGH: 3 } as const;

/** What the machine takes for the four gears of its fan. */
export const FAN_SPEEDS = [105, 150, 200, 255] as const;

/** At so much power and so little speed material may catch fire: in percent and mm/s, and in the manifest's units. */
const FLAMMABLE = { power: 90, speed: 10 };
const FLAMMABLE_ROW = { power: 900, speed: 600 };
const FLAME_THRESHOLDS = { flameLevel1ValueL: 0.3, flameLevel1ValueH: 0.2 };

/** Of one laser element of a job that the native side has made. */
export interface NativeParams {
  power?: number;
  speed?: number;
}

const burns = (limits: typeof FLAMMABLE) => {
  return ({ power, speed }: { power?: unknown; speed?: unknown }) =>
    Number(power ?? 0) >= limits.power && Number(speed ?? 0) <= limits.speed;
};

/** The settings that the machine keeps, and what it does about flames. */
export abstract class FennowSettings extends FennowMotion {
  nativeProcessingParams: NativeParams[] = [];

  setPurifierTimeout(seconds: number): Promise<void> {
    return updateDeviceConfig(
      this,
      { purifierTimeout: seconds, EXTPurifierTimeout: seconds },
      {
        key: 'setPurifierTimeout',
        deviceInfo: { purifierTimeout: seconds, extPurifierTimeout: seconds },
      },
    );
  }
  setFillLight(percent: number): Promise<void> {
    return updateDeviceConfig(
      this,
      { fillLightBrightness: toBrightness(percent) },
      { key: 'setFillLight', deviceInfo: { fillLight: percent } },
    );
  }
  /** Whether the machine stops when it is moved. */
  setStopMove(isOn: boolean): Promise<void> {
    return updateDeviceConfig(this, { workingMode: isOn ? 'NORMAL' : 'HANDLE' });
  }
  setBeepEnable(beepEnable: boolean): Promise<void> {
    return updateDeviceConfig(this, { beepEnable });
  }
  setPurifierSpeed(gear: number): Promise<void> {
    const index = Math.min(Math.max(Math.round(gear), 1), FAN_SPEEDS.length) - 1;
    return updateDeviceConfig(this, { purifierSpeed: FAN_SPEEDS[index] }, { key: 'purifierSpeed' });
  }

  // Flames.

  get flameAlarmClosed(): boolean {
    return !((this.deviceInfo.flameLevelHLSelect ?? 0) > 0);
  }
  override checkIsFlameAlarmOpen(): boolean {
    return !this.flameAlarmClosed;
  }

  async handleControlFlame(flameLevelHLSelect: number = FlameLevel.LOW): Promise<void> {
    await updateDeviceConfig(this, { flameLevelHLSelect });
    track('fireAlarmSwitch', { type: flameLevelHLSelect === FlameLevel.CLOSE ? 'off' : 'on' });
  }
  setFlameAlarm(level: number): Promise<void> {
    return this.handleControlFlame(level);
  }
  override openFlameAlarm(): Promise<void> {
    return this.handleControlFlame(FlameLevel.LOW);
  }

  setFireRange(): void {
    const { flameLevel1ValueL, flameLevel1ValueH } = this.deviceInfo;
    const isSet =
      flameLevel1ValueL === FLAME_THRESHOLDS.flameLevel1ValueL &&
      flameLevel1ValueH === FLAME_THRESHOLDS.flameLevel1ValueH;
    if (!isSet) this.setConfigs({ data: { alias: 'config', type: 'user', kv: FLAME_THRESHOLDS } });
  }

  setNativeProcessingParams(params: unknown): void {
    this.nativeProcessingParams = Array.isArray(params) ? params : [];
  }

  override checkIsFlammability(): boolean {
    if (!this.flameAlarmClosed) return false;
    // They may be those of an earlier job: that one must not answer for a job of the page.
    if (this.nativeProcessingParams.some(burns(FLAMMABLE))) return true;
    const { processListData } = this.page.processing;
    return this.currentProcesses
      .filter(({ processHead }) => processHead === 'LASER')
      .some(({ groupKey }) => (processListData[groupKey] ?? []).some(burns(FLAMMABLE_ROW)));
  }

  checkProcessTaskParam = () => actionGuards.processTaskParam.run(this, () => undefined);

  async confirmAfterFlame(): Promise<void> {
    try {
      this.deviceErrorManager.confirmFlame();
    } catch (error) {
      this.logError('confirmAfterFlame', error);
    }
  }
}
