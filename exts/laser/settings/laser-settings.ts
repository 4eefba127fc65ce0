import type { LaserInfo } from '@/ext-framework/contract/laser-info';
import {
  type SettingsForm,
  type SettingsWrite,
  userConfig,
  writeSettings,
} from '@/ext-framework/core/base/write-settings';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { withCheckKeys } from '../checks/guard';
import type { LaserWith } from '../device/laser-with';
import { noteFlameAlarm } from '../flames/flame-alarm';

const whileIdle = withCheckKeys('isWorking');

export const FlameLevel = { LOW: 0, HIGH: 2 } as const;

/** The settings that a laser stores itself. Pages show a new value only once the machine has taken it. */
export class LaserSettings {
  constructor(private readonly ext: LaserWith<'utils'>) {}

  /** Pages show the lights in percent. */
  get form(): SettingsForm {
    return { ...userConfig, shown: (kv) => this.ext.utils.convertLightFromeConfig({ ...kv }) };
  }

  /** Answers whether the machine has taken the values. */
  async updateDeviceConfigKV(kv: LaserInfo, options: SettingsWrite = {}): Promise<boolean> {
    const { ext } = this;
    try {
      await writeSettings(ext, kv, options);
    } catch (error) {
      ext.logError('updateDeviceConfigKV', kv, error);
      return false;
    }
    ext.emitDeviceInfoUpdate();
    if (!options.isBorrowed && kv.flameAlarm !== undefined) noteFlameAlarm(ext, kv.flameAlarm);
    return true;
  }

  private write(kv: LaserInfo): Promise<true> {
    return whileIdle.run(this.ext, async () => {
      if (!(await this.updateDeviceConfigKV(kv))) raiseCommonError(CommonError.OPERATION_FAIL);
      return true as const;
    });
  }

  // These fail while the machine works, and if it doesn't take the value. Lights are in percent.

  setFillLightBrightFront(percent: number): Promise<true> {
    return this.write({ fillLightBrightFront: this.ext.utils.convertingLight(percent) });
  }
  setFillLightBrightBack(percent: number): Promise<true> {
    return this.write({ fillLightBrightBack: this.ext.utils.convertingLight(percent) });
  }
  setGapOpenStop(gapCheck: boolean): Promise<true> {
    return this.write({ gapCheck });
  }
  setPurifierTimeout(purifierTimeout: number): Promise<true> {
    return this.write({ purifierTimeout });
  }
  setBeepEnable(beepEnable: boolean): Promise<true> {
    return this.write({ beepEnable });
  }
  /** Whether the machine stops when it is moved. */
  setMoveStop(isOn: boolean): Promise<true> {
    return this.write({ workingMode: isOn ? 'NORMAL' : 'HANDLE' });
  }
  setEnablePreheat(enablePreheat: boolean): Promise<true> {
    return this.write({ enablePreheat });
  }
  setFlameAlarm(isOn: boolean): Promise<true> {
    return this.write(isOn ? this.flameAlarmOn : { flameAlarm: false });
  }
  setFlameSensitivity(flameLevelHLSelect: number): Promise<true> {
    return this.write({ flameLevelHLSelect });
  }

  get flameAlarmOn(): LaserInfo {
    const { canSetFlameLevel } = this.ext.config;
    return { flameAlarm: true, ...(canSetFlameLevel && { flameLevelHLSelect: FlameLevel.LOW }) };
  }

  /** For the hint that offers this while a job waits. */
  closeGapCheckFromHint(): Promise<boolean> {
    return this.updateDeviceConfigKV({ gapCheck: false });
  }
}
