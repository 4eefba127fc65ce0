import type { Logger } from '@/common/log';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { withCheckKeys } from '../checks/guard';
import type { SabloMaxDevice } from '../device/sablo-max-device';

export type FillLight = 'fillLightBrightFront' | 'fillLightBrightBack';

const whileNotFocusing = withCheckKeys('focus');

/** The lights by which the camera sees, and how long it looks. */
export class CameraLights {
  protected readonly logger: Logger;

  constructor(protected readonly ext: SabloMaxDevice) {
    this.logger = ext.createLogger('[相机]');
  }

  controlExposure(exp = 0, stream = '0', exp_time?: number): Promise<unknown> {
    const { cameraNumber, exposesByStream } = this.ext.config;
    const byStream = { exp, stream, ...(exp_time !== undefined && { exp_time }) };
    return this.ext.apis!.exposure!(
      cameraNumber === 1 && !exposesByStream ? { data: { value: exp } } : { params: byStream },
    );
  }

  /** In percent. Without a name all lights of the machine are meant. */
  turnLightAction(percent: number, light?: FillLight): Promise<unknown> {
    const { config, utils, apis } = this.ext;
    const value = utils.convertingLight(percent);
    const lights =
      config.fillLightNumber === 1
        ? { idx: 0, value }
        : {
            ...(light !== 'fillLightBrightBack' && { front: value }),
            ...(light !== 'fillLightBrightFront' && { back: value }),
          };
    return apis!.turnLight!({ data: { action: 'set_bri', ...lights } });
  }

  /** The machine keeps it, in percent. */
  async setFillLight(percent: number, light: FillLight = 'fillLightBrightBack'): Promise<void> {
    const { ext } = this;
    if (ext.config.fillLightNumber === 1) {
      await whileNotFocusing.run(ext, async () => {
        await this.store('fillLightBrightness', percent);
        await this.turnLightAction(percent);
      });
    } else if (ext.deviceInfo.currentStatus !== 'AUTOFOCUS') {
      await this.store(light, percent);
      await this.turnLightAction(percent, light);
    }
  }

  private async store(key: 'fillLightBrightness' | FillLight, percent: number): Promise<void> {
    const isStored = await this.ext.updateDeviceConfigKV({ [key]: this.ext.utils.convertingLight(percent) });
    if (!isStored) raiseCommonError(CommonError.OPERATION_FAIL);
  }

  /** The light in which marks on the bed are found, and back to that of the user. */
  async alterFillLight(isCalibrating = true): Promise<void> {
    const { config, deviceInfo } = this.ext;
    if (config.fillLightNumber !== 2) return;
    const { fillLightBrightFront = 0, fillLightBrightBack = 0 } = deviceInfo;
    const lights = isCalibrating ? config.calibrationLight : { fillLightBrightFront, fillLightBrightBack };
    for (const [light, percent] of Object.entries(lights)) {
      await this.turnLightAction(percent, light as FillLight);
    }
  }
}
