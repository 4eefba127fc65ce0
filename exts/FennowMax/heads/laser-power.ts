import { failureText } from '@/common/failure-text';
import type { PartExt } from '../device/fennow-max-ext';
import { decideLaserPowerValue } from '../parameters';
import { isLaserHeadCode, laserPowerOfHead } from './head-table';

/** The laser's power in watts, which decides the parameters of a design. It is kept when the machine is disconnected. */
export class LaserPower {
  constructor(
    private readonly ext: PartExt<'config' | 'dataSource' | 'processingMode' | 'updateUsedDevice'>,
  ) {}

  getLaserPowerCache(): number {
    const { power, historyLaserPower } = this.ext.deviceInfo;
    return Number(power) || historyLaserPower || this.ext.config.defaultPower;
  }

  getDevicePower(): { blue: number } {
    return { blue: Number(this.ext.deviceInfo.power) || this.ext.config.defaultPower };
  }

  applyLaserPower(): boolean {
    const power = this.getLaserPowerCache();
    const laser = decideLaserPowerValue(power);
    if (!laser) {
      this.ext.logError('applyLaserPower: there are no parameters for this power', power);
      return false;
    }
    this.ext.dataSource?.batchUpdateLaser(laser);
    return true;
  }

  checkDefaultParam(elements: readonly { id: string }[]): void {
    const { processingMode, dataSource } = this.ext;
    if (processingMode !== 'LASER_PLANE') return;
    for (const { id } of elements) dataSource?.setProcessParamValues(id, 'laser', this.parameterSet);
  }

  /** One of the two parameter sets that exist. */
  get parameterSet(): 'laser_10W' | 'laser_20W' {
    return this.getLaserPowerCache() === 20 ? 'laser_20W' : 'laser_10W';
  }

  // For a change of the head.

  /** The phone asks the user whether to change the parameters. If they stay, a job for another power is refused. */
  async checkLaserTip(headCode: number, persist = true): Promise<void> {
    try {
      if (this.checkLaserChange(headCode, persist)) this.laserChangeFn();
    } catch (error) {
      this.ext.logError('checkLaserTip', failureText(error));
    }
  }

  laserChangeFn(): void {
    const { deviceInfo } = this.ext;
    this.ext.updateDeviceInfo({ laserPower: deviceInfo.power === 20 ? 'laser_20W' : 'laser_10W' });
  }

  /** Whether the user has to be told about the head, as his design may be made for another power. */
  checkLaserChange(headCode: number | undefined, persist = true): boolean {
    if (!headCode) return false;
    const { historyHeadCode, historyLaserPower } = this.ext.deviceInfo;
    const power = this.getLaserPowerCache();
    const own = isLaserHeadCode(headCode) ? laserPowerOfHead(headCode) : undefined;
    const isOther = historyHeadCode !== headCode;
    if (own === undefined) {
      if (isOther && persist) this.remember(headCode);
      return false;
    }
    const isChange = !historyHeadCode || (isOther && power !== own);
    this.ext.logInfo('=> checkLaserChange', headCode, power, own, isChange);
    const isNewPower = historyLaserPower !== own || power !== own;
    if (persist) this.remember(headCode, isNewPower ? own : undefined);
    return isChange;
  }

  private remember(headCode: number, power?: number): void {
    this.ext.updateUsedDevice({
      headCode,
      historyHeadCode: headCode,
      ...(power && { power, historyLaserPower: power }),
    });
  }
}
