import { sleep } from '@/common/timing';
import type { KitMeasure, MeasurePaths } from '@/ext-framework/contract/camera-kit';
import { assertStillClosed, whenOpenedOrLost } from '../laser/calibration/lid-and-link';
import type { PhotoOptions } from '../laser/camera/camera-shots';
import { FOCUS_FAILED } from '../laser/camera/laser-camera';
import { LocalInfraredCamera } from '../laser/camera/local-infrared-camera';

const SHARP = 170;
const SHARPEN_MS = 1000;
/** Until the blue light shows as the exposure wants it. */
const TRACE_MS = 1000;

/** The machine has two eyes: stream "0" sees the bed, stream "1" the spot by which the focus is measured. */
export class Lr390Camera extends LocalInfraredCamera {
  protected override readonly spotView = { exp: 10, exp_time: 20, stream: '1' };

  async switchSharpness(isOn: boolean): Promise<unknown> {
    return this.ext.apis!.setSharpness!({ data: { sharpness: isOn ? SHARP : 0 } });
  }

  /** The camera shall be plain again, but nothing waits for it. */
  endSharpness(): void {
    this.switchSharpness(false).catch((error) => this.logger.error('setSharpness', error));
  }

  /** Only photos in which something is looked for are sharpened. */
  override async takeGlobalPhoto({ useSharpness = false, ...photo }: PhotoOptions = {}): Promise<Blob> {
    this.logger.info('takeGlobalPhoto useSharpness ==>', useSharpness);
    await this.switchSharpness(useSharpness);
    try {
      if (useSharpness) await sleep(SHARPEN_MS);
      return await super.takeGlobalPhoto(photo);
    } finally {
      this.endSharpness();
    }
  }

  // The focus.

  override coarseFocus(): Promise<unknown> {
    const urlIp = this.ext.deviceInfo.connectIdentity ?? '';
    this.logger.info('coarseFocus urlIp==>', urlIp);
    return this.ext.zqm.lr340AutoFocusSync({ urlIp });
  }

  /** How high the material is, in mm. While the zero is calibrated, the old one doesn't count. */
  override async preciseFocus(isCalibrating = false): Promise<number> {
    if (isCalibrating) return this.measureHeight();
    const [height] = await Promise.all([this.measureHeight(), this.ext.renewSettings()]);
    return height - (this.ext.deviceInfo.globalOffsetZ ?? 0);
  }

  protected override readSpot(paths: MeasurePaths): Promise<KitMeasure> {
    return this.ext.zqm.lr340MeasureLOCALSync(paths);
  }

  /** By the spot of the blue laser, which is a pointer again after a success, and off whatever else comes. */
  protected override async measureHeight(): Promise<number> {
    const { ext } = this;
    assertStillClosed(ext);
    // By the time the phone wakes somebody may look into the light.
    if (ext.turns.haveMovesLapsed) ext.orders.refuseLapsed();
    const { runs, control, deviceInfo } = ext;
    const log = (error: unknown) => this.logger.error('blue laser', error);
    const run = runs.begin('blueSpot', { second: 'beside' });
    let isWanted = true;
    // The photo may still take long, and the laser would burn all the time.
    const putOut = () => {
      isWanted = false;
      run.end().catch(log);
    };
    run.signal.addEventListener('abort', putOut, { once: true });
    ext.on('FOCUS_STOPED', putOut);
    const endWatch = ext.subType === '001' ? whenOpenedOrLost(ext, putOut) : undefined;
    try {
      await run.borrow(this.states.blueLaser, deviceInfo.customFocusPower ?? 0).catch(log);
      const height = await super.measureHeight();
      await run.end().catch(log);
      // It was measured without the light, and whoever has left the machine would leave the pointer lit.
      if (!isWanted) throw new Error(FOCUS_FAILED);
      await control.lightBluePointer().catch(log);
      return height;
    } finally {
      endWatch?.();
      ext.off('FOCUS_STOPED', putOut);
      await run.end().catch(log);
    }
  }

  // The blue frame on the bed.

  /** Takes the bed while the blue laser goes on framing. */
  async calibrationComposeForPassThrough({ exposure = 1 } = {}): Promise<true> {
    const photo = { waitTime: TRACE_MS, exposure, keepLaser: true };
    this.notifyTakePhotoProgress(0, true);
    try {
      await this.inTurn(() => this.withView('trace', () => this.onlyGetBgImg(photo)));
      return true;
    } finally {
      this.notifyTakePhotoFinish();
    }
  }
}
