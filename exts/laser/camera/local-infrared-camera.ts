/*
 * Gives a laser with infrared light two ways to focus. The coarse one leaves the work to a single
 * call of the machine's API; the precise one takes a photo in the spot view and has the height
 * read from it.
 */
import { sleep } from '@/common/timing';
import type { KitMeasure, MeasurePaths } from '@/ext-framework/contract/camera-kit';
import type { SpotView } from './camera-lights';
import { FOCUS_FAILED, LaserCamera } from './laser-camera';

const EYES_SETTLE_MS = 500;

/** For machines whose infrared light is calibrated for each place of the bed. */
export class LocalInfraredCamera extends LaserCamera {
  protected override readonly spotView: SpotView = { exp: 1, exp_time: 1, stream: '0' };

  override coarseFocus(): Promise<unknown> {
    return this.ext.zqm.lr360AutoFocusSync({ urlIp: this.ext.deviceInfo.connectIdentity ?? '' });
  }

  override preciseFocus(_isCalibrating?: boolean): Promise<number> {
    return this.measureHeight();
  }

  protected readSpot(paths: MeasurePaths): Promise<KitMeasure> {
    return this.ext.zqm.lr360MeasureLOCALSync(paths);
  }

  protected measureHeight(): Promise<number> {
    return this.withView('spot', async () => {
      // The wait stands inside the view and ahead of the photo, so that the photo shows the
      // settled light.
      await sleep(EYES_SETTLE_MS);
      const paths = {
        measurePath: this.fileOf('measurePath'),
        localIrTxtPath: this.fileOf('localIrTxtPath'),
      };
      const { stream } = this.spotView;
      // Stream and time limit come after the spread, so they win over equal names in the shared
      // ratio settings.
      const photo = { ...this.ext.config.PHOTO_RATIO_NORMAL, stream, timeOut: 30_000 };
      const height = await this.measure(photo, () => this.readSpot(paths));
      // Callers get a number or a rejection; a height of 0 still passes.
      if (height === undefined) throw new Error(FOCUS_FAILED);
      return height;
    });
  }
}
