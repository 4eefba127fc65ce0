import type { SabloMaxDevice } from '../device/sablo-max-device';
import { SabloMaxDeviceEvents } from './device-events';

/** For machines with a safety key. */
export class SafetyKeyEvents<E extends SabloMaxDevice = SabloMaxDevice> extends SabloMaxDeviceEvents<E> {
  override async onConnected(): Promise<void> {
    const { ext } = this;
    const md = ext.md!;
    // This comes first, as it decides how the sensors of some lids are read.
    md.checkSupportMD();
    await super.onConnected();
    md.updateMode(Boolean(ext.deviceInfo.mdMode));
    await md.checkEmergencyStopStatus();
  }
}

/** For machines whose lasers also have to warm up. */
export class SabloMaxMdEvents<E extends SabloMaxDevice = SabloMaxDevice> extends SafetyKeyEvents<E> {
  override async onConnected(): Promise<void> {
    await super.onConnected();
    await this.ext.md!.checkLaserReady();
  }
}
