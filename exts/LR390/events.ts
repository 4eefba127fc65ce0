import { askAgainIfEmpty } from '@/common/timing';
import { isCostDownHardwareVersion } from '@/gcode/series/lr/pass-through';
import { resolveFlCalibBigBlueAbsPath } from '../laser/device/calibration-files';
import { SabloMaxDeviceEvents } from '../laser/events/device-events';
import type { Lr390Ext } from './lr390-ext';

const POWERS_FILE = 'local_ir_S.json';

/** The powers that the machine stores for its blue laser: S for the focus measurement, F for long and L for short frames. */
type Powers = Partial<Record<'S' | 'F' | 'L', number>>;

export class Lr390DeviceEvents<E extends Lr390Ext = Lr390Ext> extends SabloMaxDeviceEvents<E> {
  private lacksFiles = false;

  override async onConnected(): Promise<void> {
    await super.onConnected();
    this.ext.camera.endSharpness();
    await this.takeFiles();
  }

  /** Files may be missing because their answer got lost, or because the machine was only reachable through the cloud. */
  async takeMissingFiles(): Promise<void> {
    if (this.lacksFiles) await this.takeFiles();
  }

  /** Reads what the machine stores about its lights. The connection also works without it. */
  protected async takeFiles(): Promise<void> {
    this.lacksFiles = false;
    await this.takePowers();
    if (isCostDownHardwareVersion(this.ext.deviceInfo.hardwareVersion)) await this.takePassThrough();
  }

  private async takePowers(): Promise<void> {
    const { ext } = this;
    const { S = 120, F = 125, L = 35 } = await this.readPowers();
    ext.updateDeviceInfo({ customFocusPower: S, smallWalkBorderPower: L, largeWalkBorderPower: F });
    ext.logInfo(`${POWERS_FILE.replace('.json', '')}：S: ${S}, L: ${L}, F: ${F}`);
  }

  private async readPowers(): Promise<Powers> {
    try {
      const params = { filename: POWERS_FILE };
      // Asked twice, as the focus is measured with these powers before any job asks again.
      const ask = () => this.ext.apis!.downLoadConfig!<Powers | undefined>({ params });
      return (await askAgainIfEmpty(ask)) ?? {};
    } catch (error) {
      this.ext.logError('downLoadConfig', POWERS_FILE, error);
      this.lacksFiles = true;
      // What the machine has told before still counts.
      const { customFocusPower: S, smallWalkBorderPower: L, largeWalkBorderPower: F } = this.ext.deviceInfo;
      return { S, L, F };
    }
  }

  private async takePassThrough(): Promise<void> {
    const { ext } = this;
    const { flCalibForBigBluePath } = ext.snResourcePath;
    let flCalibBigBluePath: string | undefined;
    try {
      await ext.calibrationFiles.downLoadConfigFile('fl_calib_BIG_BLUE.json', flCalibForBigBluePath, false);
      flCalibBigBluePath = resolveFlCalibBigBlueAbsPath(ext);
    } catch (error) {
      ext.logError('[onConnected] fl_calib_BIG_BLUE.json 下载失败:', error);
      this.lacksFiles = true;
    }
    ext.updateDeviceInfo({ isPassThrough: true, flCalibForBigBluePath, flCalibBigBluePath });
    ext.logInfo('[onConnected] fl_calib_BIG_BLUE.json 处理完成');
  }
}
