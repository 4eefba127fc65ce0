import { sleep } from '@/common/timing';
import type { KitMeasure, MeasurePaths } from '@/ext-framework/contract/camera-kit';
import type { PhotoOptions } from '../laser/camera/camera-shots';
import { FOCUS_FAILED } from '../laser/camera/laser-camera';
import { LocalInfraredCamera } from '../laser/camera/local-infrared-camera';
import { assertStillClosed, whenOpenedOrLost } from '../laser/checks/lid-and-link';

const SHARP = 170;
const SHARPEN_MS = 1000;
/** How long the blue light needs to be visible as the exposure requires, in ms. */
const TRACE_MS = 1000;

/** The machine has two cameras: stream "0" shows the bed, stream "1" the spot by which the focus is measured. */
export class Lr390Camera extends LocalInfraredCamera {
  protected override readonly spotView = { exp: 10, exp_time: 20, stream: '1' };

  async switchSharpness(isOn: boolean): Promise<unknown> {
    return this.ext.apis!.setSharpness!({ data: { sharpness: isOn ? SHARP : 0 } });
  }

  /** Switches the sharpening off. Nothing waits for that. */
  endSharpness(): void {
    this.switchSharpness(false).catch((error) => this.logger.error('setSharpness', error));
  }

  /** Only photos on which something has to be found are sharpened. */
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

  /** How high the material is, in mm. While the zero is being calibrated, the old one is ignored. */
  override async preciseFocus(isCalibrating = false): Promise<number> {
    if (isCalibrating) return this.measureHeight();
    const [height] = await Promise.all([this.measureHeight(), this.ext.renewSettings()]);
    return height - (this.ext.deviceInfo.globalOffsetZ ?? 0);
  }

  protected override readSpot(paths: MeasurePaths): Promise<KitMeasure> {
    return this.ext.zqm.lr340MeasureLOCALSync(paths);
  }

  /**
   * Measures by the spot of the blue laser. After a success that becomes a pointer again, in all other cases it goes off.
   */
  protected override async measureHeight(): Promise<number> {
    const { ext } = this;
    assertStillClosed(ext);
    // The phone may have slept, so by now somebody may look into the light.
    if (ext.turns.haveMovesLapsed) ext.orders.refuseLapsed();
    const { runs, control, deviceInfo } = ext;
    const log = (error: unknown) => this.logger.error('blue laser', error);
    const run = runs.begin('blueSpot', { second: 'beside' });
    let isWanted = true;
    // Switches the laser off at once, as the photo may still take long, and the laser would burn all the time.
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
      // The light was switched off during the measurement, so the result is wrong. And if the user has left, nobody would
      // switch the pointer off.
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

  /** Photographs the bed while the blue laser goes on framing. */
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
