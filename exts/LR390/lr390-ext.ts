import type { LaserInfo } from '@/ext-framework/contract/laser-info';
import type { Platform } from '@/ext-framework/contract/platform';
import { withBurningLight } from '@/gcode/devices/lr-series/lr390/config';
import type { WalkBorderParams } from '@/gcode/job/types';
import { mergeInfos } from '../laser/api/answers';
import { uvElementDataValues } from '../laser/definition/parameters';
import { type LaserContexts, SabloMaxDevice } from '../laser/device/sablo-max-device';
import type { LaserPictures } from '../laser/pictures/pictures';
import { smokingFanMissing } from './alarms';
import { Lr390Camera } from './camera';
import { lr390Checker } from './checks';
import { lr390Definition } from './definition';
import { Lr390DeviceEvents } from './events';
import { Lr390GcodeBuilder, Lr390Processor } from './job';
import { pictures } from './pictures';

/** The ultraviolet laser. A blue one frames its jobs. */
export class Lr390Ext extends SabloMaxDevice {
  override elementDataValues = uvElementDataValues;
  override transformCurrentForGk = withBurningLight;
  override events: Lr390DeviceEvents = new Lr390DeviceEvents(this);
  override checker = lr390Checker;
  override readonly camera: Lr390Camera = new Lr390Camera(this);
  override gcodeBuilder: Lr390GcodeBuilder = new Lr390GcodeBuilder(this);
  override processor: Lr390Processor = new Lr390Processor(this);

  constructor({ config = lr390Definition, ...contexts }: LaserContexts, platform: Platform) {
    super({ config, ...contexts }, platform);
  }

  override get res(): LaserPictures {
    return pictures;
  }

  override get subType(): '001' | '004' {
    return '001';
  }

  /** The framing power needs no conversion. */
  override mapPower(params: WalkBorderParams): WalkBorderParams {
    return params;
  }

  override onConnectStatusChange(localConnected: boolean, cloudConnected: boolean): void {
    const wasLocal = this.deviceInfo.localConnected;
    super.onConnectStatusChange(localConnected, cloudConnected);
    if (localConnected && !wasLocal) void this.events.takeMissingFiles();
  }

  /** Also asked through the cloud, as nobody may start a job with an open lid. */
  override async getAddonStatus(): Promise<LaserInfo> {
    const { smokingFanStatus, gapStatus } = this.apis!;
    return mergeInfos(await Promise.all([smokingFanStatus!<LaserInfo>(), gapStatus!<LaserInfo>()]));
  }

  /**
   * Also raises the alarm for a fan that was removed while the machine was disconnected: the job goes on, and its smoke
   * stays in the machine.
   */
  override updateDeviceInfo(info: LaserInfo): void {
    const { smokingFanStatus: before } = this.deviceInfo;
    super.updateDeviceInfo(info);
    const { smokingFanStatus: isThere } = info;
    if (isThere) this.deviceErrorManager.withdrawError(smokingFanMissing.code);
    else if (isThere === false && before !== false && this.isInGrave) this.onReceiveError(smokingFanMissing);
  }
}
