/*
 * Adapts the LR390 device to the edition with a safety key. On connection the key support is
 * settled first, then the inherited steps run, which also call `takeFiles`, and last the key
 * manager gets the mode from the device info. The add-on status is joined with the machine's lock.
 */
import type { LaserInfo } from '@/ext-framework/contract/laser-info';
import type { Platform } from '@/ext-framework/contract/platform';
import { isCostDownHardwareVersion } from '@/gcode/series/lr/pass-through';
import { Lr390DeviceEvents } from '../LR390/events';
import { Lr390Ext } from '../LR390/lr390-ext';
import { readBlueLaserTemperature } from '../laser/device/blue-laser-temperature';
import type { LaserContexts } from '../laser/device/sablo-max-device';
import { SabloMaxMdModeManager } from '../laser/safety-key/md-mode-manager';
import { lr390Class4Definition } from './definition';

class Lr390Class4DeviceEvents extends Lr390DeviceEvents<Lr390Class4Ext> {
  override async onConnected(): Promise<void> {
    const { ext } = this;
    // This comes first, as it decides how the lid's sensors are read.
    ext.md.checkSupportMD();
    await super.onConnected();
    ext.md.updateMode(Boolean(ext.deviceInfo.mdMode));
  }

  protected override async takeFiles(): Promise<void> {
    // Has to come first, as it stores the `largeWalkBorderPower` that is read below. If the
    // machine's file names no F, that is 125, so the frame gets 125, or 53 on cost-down hardware.
    await super.takeFiles();
    const { ext } = this;
    const { hardwareVersion, largeWalkBorderPower } = ext.deviceInfo;
    ext.updateDeviceInfo({
      customFramePower: isCostDownHardwareVersion(hardwareVersion) ? 53 : largeWalkBorderPower,
    });
  }
}

/** The open edition. It has a safety key, and the temperature of its laser decides how bright it frames. */
export class Lr390Class4Ext extends Lr390Ext {
  override events: Lr390DeviceEvents = new Lr390Class4DeviceEvents(this);
  override md: SabloMaxMdModeManager = new SabloMaxMdModeManager(this);

  constructor({ config = lr390Class4Definition, ...contexts }: LaserContexts, platform: Platform) {
    super({ config, ...contexts }, platform);
  }

  override get subType(): '001' | '004' {
    return '004';
  }

  override async getAddonStatus(): Promise<LaserInfo> {
    // Both are asked at the same time, and if one fails, the whole status fails. On equal keys the
    // lock's value wins.
    const [addons, lock] = await Promise.all([super.getAddonStatus(), this.getMachineLock()]);
    return { ...addons, ...lock };
  }

  override getBlueLaserNTC(): Promise<unknown> {
    return readBlueLaserTemperature(this);
  }
}
