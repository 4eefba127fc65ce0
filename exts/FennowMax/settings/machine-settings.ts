import { failureText } from '@/common/failure-text';
import type { PlainRecord } from '@/common/records';
import { type SettingsWrite, writeSettings } from '@/ext-framework/core/base/write-settings';
import { assertInLan } from '@/ext-framework/core/checks/common-check-rules';
import { renewSettings } from '@/ext-framework/core/reports/renew-settings';
import { userConfig, userConfigKeys } from '../api/entries';
import { FlameLevel } from '../checks/flames';
import { type FennowInfo, normaliseConfig, toBrightness } from '../device/fennow-info';
import type { PartExt } from '../device/fennow-max-ext';

/** The values for the four gears of the machine's fan. */
export const FAN_SPEEDS = [105, 150, 200, 255] as const;

/**
 * The settings that stop a laser when nobody is there, each with the value that switches it off. During a job that is only
 * possible over the LAN.
 */
const guards = [
  ['flameLevelHLSelect', FlameLevel.CLOSE],
  ['gapCheck', false],
  ['workingMode', 'HANDLE'],
] as const;

/** The settings that the machine keeps. */
export class MachineSettings {
  constructor(
    private readonly ext: PartExt<
      'connector' | 'device' | 'id' | 'isInUse' | 'off' | 'on' | 'renewSettings' | 'runs' | 'settingsForm'
    >,
  ) {}

  renew(): Promise<void> {
    const { ext } = this;
    const data = userConfig(userConfigKeys);
    return renewSettings(ext, async () =>
      normaliseConfig((await ext.apis!.getConfigs!<PlainRecord | undefined>({ data })) ?? {}),
    );
  }

  /**
   * Sends new settings to the machine. If it refuses them, the user is told, the pages show the machine's own values again,
   * and the call fails.
   */
  async updateDeviceConfig(kv: FennowInfo, options?: SettingsWrite<FennowInfo>): Promise<void> {
    const { ext } = this;
    const isUnguarded = guards.some(([name, off]) => kv[name] === off);
    try {
      if (isUnguarded && ext.isInUse) assertInLan(ext);
      await writeSettings(ext, kv, options);
    } catch (error) {
      ext.logError('updateDeviceConfig', kv, failureText(error));
      ext.emitError('device.fennowmax.set_config_fail', 'error');
      ext.updateDeviceInfo({});
      throw error;
    }
  }

  setPurifierTimeout(seconds: number): Promise<void> {
    const deviceInfo = { purifierTimeout: seconds, extPurifierTimeout: seconds };
    const kv = { purifierTimeout: seconds, EXTPurifierTimeout: seconds };
    return this.updateDeviceConfig(kv, { key: 'setPurifierTimeout', deviceInfo });
  }

  setFillLight(percent: number): Promise<void> {
    const kv = { fillLightBrightness: toBrightness(percent) };
    return this.updateDeviceConfig(kv, { key: 'setFillLight', deviceInfo: { fillLight: percent } });
  }

  /** Whether the machine stops when it is moved. */
  setStopMove(isOn: boolean): Promise<void> {
    return this.updateDeviceConfig({ workingMode: isOn ? 'NORMAL' : 'HANDLE' });
  }

  setBeepEnable(beepEnable: boolean): Promise<void> {
    return this.updateDeviceConfig({ beepEnable });
  }

  setPurifierSpeed(gear: number): Promise<void> {
    const index = Math.min(Math.max(Math.round(gear), 1), FAN_SPEEDS.length) - 1;
    return this.updateDeviceConfig({ purifierSpeed: FAN_SPEEDS[index] }, { key: 'purifierSpeed' });
  }
}
