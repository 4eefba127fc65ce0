import { failureText } from '@/common/failure-text';
import { AsyncQueue } from '@/common/queue';
import { isCloudOnlyLink } from '@/ext-framework/core/checks/common-check-rules';
import { CommonError, isCommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { askTogether } from '@/ext-framework/core/reports/ask-together';
import { LR310_BRIDGE_ERRORS } from '../bridge-errors';
import { toNumber } from '../focus/thickness';
import { deviceGate } from '../wire/device-checks';
import type { Lr310Ext } from './lr310-ext';

/** Unknown settings are left out, so that they don't count as "off". */
export interface SettingsSnapshot {
  flameAlarm?: boolean;
  stopMove?: boolean;
  beepEnable?: boolean;
  gapCheck?: boolean;
  gapCheckWithKey?: boolean;
  purifierTimeout?: number;
  irPreheat?: boolean;
}

export type SwitchName = 'flameAlarm' | 'stopMove' | 'beepEnable' | 'gapCheck' | 'irPreheat';

const WORDS: Readonly<Partial<Record<string, boolean>>> = { true: true, 1: true, false: false, 0: false };

export function toFlag(value: unknown): boolean | undefined {
  if (typeof value === 'boolean') return value;
  if (typeof value === 'number') return Number.isFinite(value) ? value !== 0 : undefined;
  return typeof value === 'string' ? WORDS[value.trim().toLowerCase()] : undefined;
}

/** Whether the machine stops when it is moved. It doesn't while it is worked by hand. */
function isStoppedByMoves(mode: unknown): boolean | undefined {
  const word = typeof mode === 'string' ? mode.trim() : '';
  return word ? word === 'NORMAL' : undefined;
}

export function toSettingsSnapshot(
  configs: Record<string, unknown>,
  { hasIRLaser }: { hasIRLaser: boolean },
): SettingsSnapshot {
  const snapshot: SettingsSnapshot = {
    flameAlarm: toFlag(configs.flameAlarm),
    stopMove: isStoppedByMoves(configs.workingMode),
    beepEnable: toFlag(configs.beepEnable),
    gapCheck: toFlag(configs.gapCheck),
    gapCheckWithKey: toFlag(configs.gapCheckWithKey),
    purifierTimeout: toNumber(configs.purifierTimeout),
    irPreheat: hasIRLaser ? toFlag(configs.enablePreheat) : undefined,
  };
  return Object.fromEntries(Object.entries(snapshot).filter(([, value]) => value !== undefined));
}

const patches: Record<SwitchName, (isOn: boolean) => Record<string, unknown>> = {
  flameAlarm: (flameAlarm) => ({ flameAlarm }),
  stopMove: (isOn) => ({ workingMode: isOn ? 'NORMAL' : 'HANDLE' }),
  beepEnable: (beepEnable) => ({ beepEnable }),
  gapCheck: (gapCheck) => ({ gapCheck }),
  irPreheat: (enablePreheat) => ({ enablePreheat }),
};

export function switchToConfigPatch(name: string, isOn: boolean): Record<string, unknown> {
  if (!Object.hasOwn(patches, name)) throw new Error(`unknown device switch: ${name}`);
  return patches[name as SwitchName](isOn);
}

/** The switches of the native settings page. */
export class Lr310DeviceSettings {
  /** One queue for each switch. The check before a write may be answered late, and the write would then undo a newer one. */
  private readonly writes = new Map<SwitchName, AsyncQueue>();

  constructor(private readonly ext: Lr310Ext) {}

  async getSettings(): Promise<SettingsSnapshot> {
    const { ext } = this;
    let configs: Record<string, unknown>;
    try {
      configs = await askTogether(ext, async () => {
        // The task comes with the reports.
        const { taskId: _, ...settings } = await ext.deviceCommandPort.getDeviceConfigs();
        return settings;
      });
    } catch (error) {
      ext.logError('[device-settings] read failed', failureText(error));
      if (isCommonError(error) && error.code === CommonError.CLOUD_ONLY.code) throw error;
      raiseCommonError(LR310_BRIDGE_ERRORS.GET_CONFIG_FAILED);
    }
    return toSettingsSnapshot(configs, ext.config);
  }

  async setSwitch(name: SwitchName, isOn: boolean): Promise<void> {
    const { ext } = this;
    if (name === 'irPreheat' && !ext.config.hasIRLaser) {
      raiseCommonError(LR310_BRIDGE_ERRORS.CAPABILITY_NOT_SUPPORTED);
    }
    const queue = this.writes.get(name) ?? new AsyncQueue();
    this.writes.set(name, queue);
    await queue.pushAsync(async () => {
      // The open lid may be what holds the machine, so in the LAN its check can always be switched off.
      const isLidFreed = name === 'gapCheck' && !isOn && !isCloudOnlyLink(ext);
      if (!isLidFreed) await this.assertAllowed(name);
      await this.write(name, isOn);
    });
  }

  private async write(name: SwitchName, isOn: boolean): Promise<void> {
    const { ext } = this;
    const patch = switchToConfigPatch(name, isOn);
    try {
      await ext.deviceCommandPort.setDeviceConfigs(patch);
    } catch (error) {
      ext.logError('[device-settings] write failed', name, failureText(error));
      this.showStored();
      raiseCommonError(LR310_BRIDGE_ERRORS.SET_CONFIG_FAILED);
    }
  }

  private async assertAllowed(name: string): Promise<void> {
    try {
      await deviceGate(this.ext, { tag: `device-settings.${name}`, checkError: false });
    } catch (refusal) {
      this.showStored();
      throw refusal;
    }
  }

  /** Shows the stored value again after the screen has already moved the switch. */
  private showStored(): void {
    this.ext.updateDeviceInfo({});
  }
}
