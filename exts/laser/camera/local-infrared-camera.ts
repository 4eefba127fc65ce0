import { sleep } from '@/common/timing';
import type { KitMeasure, MeasurePaths } from '@/ext-framework/contract/camera-kit';
import { FOCUS_FAILED, LaserCamera } from './laser-camera';

const EYES_SETTLE_MS = 500;

/** How the camera sees the spot of the measuring light. */
export interface SpotView {
  exp: number;
  exp_time: number;
  stream: string;
}

/** For machines whose infrared light is calibrated for each place of the bed. */
export class LocalInfraredCamera extends LaserCamera {
  protected readonly spotView: SpotView = { exp: 1, exp_time: 1, stream: '0' };

  override coarseFocus(): Promise<unknown> {
    return this.ext.zqm.lr360AutoFocusSync({ urlIp: this.ext.deviceInfo.connectIdentity ?? '' });
  }

  override preciseFocus(_isCalibrating?: boolean): Promise<number> {
    return this.measureHeight();
  }

  protected readSpot(paths: MeasurePaths): Promise<KitMeasure> {
    return this.ext.zqm.lr360MeasureLOCALSync(paths);
  }

  protected async measureHeight(): Promise<number> {
    const { control, config } = this.ext;
    const { exp, exp_time, stream } = this.spotView;
    const darken = [
      () => this.controlExposure(exp, stream, exp_time),
      () => this.turnLightAction(0),
      () => control.controlRedLed(false),
    ];
    const restore = [
      () => this.controlExposure(0, stream),
      () => this.alterFillLight(false),
      () => control.controlRedLed(true),
    ];
    await Promise.allSettled(darken.map((step) => step()));
    await sleep(EYES_SETTLE_MS);
    try {
      const paths = {
        measurePath: this.fileOf('measurePath'),
        localIrTxtPath: this.fileOf('localIrTxtPath'),
      };
      const photo = { ...config.PHOTO_RATIO_NORMAL, stream, timeOut: 30_000 };
      const height = await this.measure(photo, () => this.readSpot(paths));
      if (height === undefined) throw new Error(FOCUS_FAILED);
      return height;
    } finally {
      await Promise.allSettled(restore.map((step) => step()));
    }
  }
}
