import { sleep, startLimit, TimeoutError, withTimeout } from '@/common/timing';
import { assertWritten, hasWhole } from '@/common/whole-file';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import type { MachineRun } from '@/ext-framework/core/runs/machine-run';
import { withCheckKeys, withDeviceChecks } from '../checks/guard';
import { seriesErrors } from '../series/errors';
import { assertDone, CANCELLED, CameraShots, PHOTO, type PhotoOptions } from './camera-shots';

const CORRECTION_MS = 60_000;
/** Smoke stays this long after a job. */
const SMOKE_MS = 8000;
const RELIGHT_MS = 3000;

const backgroundChecks = withCheckKeys('cloudOnlyBlocked', 'connect', 'focus', 'measure', 'isWorking');
const materialChecks = withDeviceChecks('takePhotoForSmartPaper');

interface BedPhotoOptions
  extends Pick<PhotoOptions, 'timeOut' | 'useSharpness' | 'showProgressToast' | 'signal'> {
  /** Relative to the app data folder. */
  inPath?: string;
  outPath?: string;
  /** Milliseconds before the shot. */
  waitTime?: number;
  /** Doesn't switch the pointer lights off for the photo. */
  keepLaser?: boolean;
  exposure?: number;
  /** Corrects the photo as if the machine had no consistency calibration. */
  forceOldAlgo?: boolean;
}

interface BackdropOptions extends Pick<BedPhotoOptions, 'waitTime' | 'forceOldAlgo'> {
  showsProgress?: boolean;
  tellsSuccess?: boolean;
}

interface MaterialView {
  /** In percent. */
  fillLight: number;
  /** In mm. */
  thickness: number;
  run: MachineRun;
}

/** Photos of the bed: as backdrop of the design, for the recognition of material, and for calibrations. */
export class BedPhotos extends CameraShots {
  private endRelight?: () => void;
  private backdrop = '';
  /** The run of the design's photo that is being taken. */
  private shooting?: MachineRun;
  /** The last photo was corrected without the consistency calibration, so it shows how the camera hangs. */
  isUnbent = false;

  // The bed as it lies under the design.

  /** Answers the full path of the corrected photo. */
  async onlyGetBgImg({
    inPath = this.fileOf('capture'),
    outPath = this.fileOf('calibImgPath'),
    waitTime = 0,
    keepLaser = false,
    exposure,
    forceOldAlgo = false,
    ...photo
  }: BedPhotoOptions = {}): Promise<string> {
    const { control } = this.ext;
    const { signal } = photo;
    // Renews the state of the safety key, by which the pointer is lit again after the photo, or not.
    await this.ext.md?.renew();
    signal?.throwIfAborted();
    // Another phone may have corrected the camera since the connection. Not awaited, as that may take long without internet.
    if (!forceOldAlgo) void this.ext.consistencyCalibration.takeFromCloud();
    const start = Date.now();
    await this.controlExposure(exposure);
    if (!keepLaser) await control.switchLaser(false);
    if (waitTime) await sleep(waitTime);
    signal?.throwIfAborted();
    this.logger.info('onlyGetBgImg 曝光到拍照耗时: ', Date.now() - start);
    const image = await this.takeSmartPaperPhoto(photo);
    if (!keepLaser) await control.switchLaser(true);
    signal?.throwIfAborted();
    await this.keepPhoto(inPath, image);
    await this.resizeIfNeeded(inPath);
    await this.ext.calibrationFiles.renewed;
    signal?.throwIfAborted();
    const path = await this.correct(inPath, outPath, forceOldAlgo);
    signal?.throwIfAborted();
    return path;
  }

  private async correct(inPath: string, outPath: string, forceOldAlgo: boolean): Promise<string> {
    const { fileHelper, zqm } = this.ext;
    const correctedImageUrl = this.fullPath(outPath);
    this.isUnbent = false;
    // Removed first: on a full phone the kit may fail to write without saying so, and the design would lie on the last
    // photo.
    await fileHelper.removeSync(correctedImageUrl);
    const files = {
      imageUrl: this.fullPath(inPath),
      calibUrl: this.fullPath(this.fileOf('calibJsonPath')),
      correctedImageUrl,
    };
    if (!forceOldAlgo && (await this.hasConsistency())) {
      this.logger.info('onlyGetBgImg 走图像校准（新算法）');
      const consistencyUrl = this.fullPath(this.fileOf('consistencyJsonPath'));
      const correcting = zqm.smartCardConsistencyGenerateCorrectConsistentImageSync({
        ...files,
        consistencyUrl,
      });
      assertDone(await this.withCorrectTimeout(correcting, 'consistency'));
    } else {
      this.logger.info('onlyGetBgImg 走图像校正（旧算法）');
      assertDone(await this.withCorrectTimeout(zqm.smartCardRecognitionCorrectImageSync(files), 'legacy'));
      this.isUnbent = true;
    }
    await assertWritten(fileHelper, correctedImageUrl);
    return correctedImageUrl;
  }

  /** Fails when the phone can't tell: with a wrong "no", the design would be burnt beside its place. */
  private async hasConsistency(): Promise<boolean> {
    const path = this.fileOf('consistencyJsonPath');
    return Boolean(path) && hasWhole(this.ext.fileHelper, this.fullPath(path));
  }

  async withCorrectTimeout<T>(correcting: Promise<T>, algorithm: string): Promise<T> {
    const timedOut = new Error('correctImage timeout');
    try {
      return await withTimeout(correcting, CORRECTION_MS, timedOut);
    } catch (error) {
      if (error === timedOut) {
        this.logger.error('图像校正算法超时', { algorithm, timeoutMs: CORRECTION_MS });
      }
      throw error;
    }
  }

  setBackGroundImg(
    waitTime?: number,
    showsProgress?: boolean,
    forceOldAlgo?: boolean,
  ): Promise<string | undefined> {
    return this.photographBackdrop({ waitTime, showsProgress, forceOldAlgo });
  }

  /** For a photo that no screen waits for. The user is told of a failure, or he would take the last photo for the new one. */
  async renewBackdrop(): Promise<void> {
    const { ext } = this;
    try {
      await this.setBackGroundImg();
    } catch (error) {
      this.logger.error('renewBackdrop', error);
      // During a job nobody expects a photo, and a lost link is told elsewhere.
      if (ext.connected && !ext.isInUse && !ext.orders.isSending('job'))
        ext.message.error('device.lr320.take_photo_fail');
    }
  }

  /** Cancels a photo that is under way, as it shows the bed as it was before, and takes a new one. */
  retakeBackdrop(): Promise<void> {
    this.shooting?.cancel(new Error(CANCELLED));
    return this.renewBackdrop();
  }

  /** Lays a photo of the bed under the design. Undefined when one is already being taken, or when it is cancelled. */
  photographBackdrop({
    waitTime,
    forceOldAlgo = false,
    showsProgress = true,
    tellsSuccess = showsProgress,
  }: BackdropOptions): Promise<string | undefined> {
    return backgroundChecks.run(this.ext, async () => {
      const { ext } = this;
      // The phone may still be correcting a cancelled photo. The new one waits for that.
      if (this.shooting?.signal.aborted === false) return undefined;
      ext.updateDeviceInfo({ cameraLoading: true });
      const run = ext.runs.begin(PHOTO, { second: 'beside' });
      this.shooting = run;
      const { signal } = run;
      const options = { timeOut: 60_000, waitTime, showProgressToast: showsProgress, forceOldAlgo, signal };
      try {
        const path = await this.inTurn(async () => {
          if (showsProgress) this.progress.start();
          await this.prepareBackground(signal);
          return this.onlyGetBgImg(options);
        });
        // The photo of a calibration is not corrected, and the one before shows things that were cleared away for the
        // calibration.
        if (forceOldAlgo) ext.emit('CLEAN_CANVAS_BACK_DROP');
        else await this.showBackdrop(path);
        if (!this.warnOfOpenLid() && tellsSuccess) ext.message.success('device.lr320.take_photo_success');
        return path;
      } catch (error) {
        // A user who has turned to another machine doesn't want a photo of this one.
        const isUnwanted = signal.aborted && ext.connected;
        return this.raisePhotoFailure(isUnwanted ? new Error(CANCELLED) : error);
      } finally {
        await run.end();
        if (this.shooting === run) {
          this.shooting = undefined;
          ext.updateDeviceInfo({ cameraLoading: false });
          this.progress.finish();
        }
        this.relightLater();
      }
    });
  }

  private async prepareBackground(signal: AbortSignal): Promise<void> {
    const { ext } = this;
    signal.throwIfAborted();
    if (ext.isSleep) await ext.control.changeMode('P_IDLE');
    await ext.calibrationFiles.downLoadConfig();
    signal.throwIfAborted();
    await ext.control.switchLaser(false);
    await sleep(Number(ext.deviceInfo.hardwareVersion) === 1 ? 200 : 100);
  }

  private async showBackdrop(path: string): Promise<void> {
    const { ext } = this;
    const before = this.backdrop;
    this.backdrop = URL.createObjectURL(await ext.fileHelper.readBlob(path));
    ext.updateCanvasBackImg({ img: this.backdrop }, true, ext.instanceId);
    URL.revokeObjectURL(before);
  }

  private raisePhotoFailure(error: unknown): undefined {
    const { code, message } = (error ?? {}) as { code?: unknown; message?: unknown };
    if (message === CANCELLED) {
      this.logger.info('takePhoto canceled');
      return undefined;
    }
    const timedOut = code === 'timeout' || error instanceof TimeoutError;
    this.logger.error('setBackGroundImg fail', { timedOut }, error);
    return raiseCommonError(timedOut ? CommonError.DISCONNECTED : seriesErrors.TAKE_PHOTO_FAIL);
  }

  /** Lights the pointer again after a while: after the next photo or move, and not during a job that has begun meanwhile. */
  protected relightLater(): void {
    this.endRelight?.();
    this.endRelight = startLimit(RELIGHT_MS, () => {
      const { connected, isInProcessing, runs, control, deviceInfo } = this.ext;
      if (!connected || isInProcessing) return;
      // Another phone may be measuring with a light of its own, which the pointer would disturb.
      if (runs.isUnderWay() || deviceInfo.currentStatus === 'AUTOFOCUS') return this.relightLater();
      control.switchLaser(true).catch((error) => this.logger.error('switchLaser', error));
    });
  }

  // For the recognition of material, and for calibrations.

  /** Answers the path of the photo as the camera took it. */
  takePhotoForSmartPaper({ fillLight = 50, thickness = 0 } = {}): Promise<string> {
    return materialChecks.run(this.ext, async () => {
      const run = this.ext.runs.begin(PHOTO, { second: 'beside' });
      const { signal } = run;
      try {
        await this.prepareMaterial({ fillLight, thickness, run });
        signal.throwIfAborted();
        const path = await this.inTurn(() => this.takeMaterialPhoto(signal));
        this.warnOfOpenLid();
        return path;
      } catch (error) {
        this.logger.error('takePhotoForSmartPaper error', error);
        throw error;
      } finally {
        await run.end().catch((error) => this.logger.error('the light of the photo stays', error));
        this.progress.finish();
        this.relightLater();
      }
    });
  }

  private async takeMaterialPhoto(signal: AbortSignal): Promise<string> {
    const path = this.fileOf('capture');
    const photo = await this.takeSmartPaperPhoto({ useSharpness: true, signal });
    await this.keepPhoto(path, photo);
    await this.resizeIfNeeded(path);
    signal.throwIfAborted();
    return path;
  }

  private async prepareMaterial({ fillLight, thickness, run }: MaterialView): Promise<void> {
    const { ext, states } = this;
    const start = Date.now();
    const quietly = (task: Promise<unknown>) => task.catch((error) => this.logger.error('light', error));
    // Renews the state of the safety key for the pointer, which is lit much later.
    void ext.md?.renew();
    await ext.runs.aheadOfMove(async () => {
      if (ext.deviceInfo.fillLight !== fillLight) void quietly(run.borrow(states.fillLight, fillLight));
      void quietly(this.controlExposure());
      await sleep(500);
      if (ext.isFrame) await ext.stopWalkBorder();
    });
    const beforeFocus = Date.now();
    await this.focusUntil(run.signal, () => this.focusOn(thickness));
    await ext.control.switchLaser(false);
    await sleep(500);
    this.logger.info('曝光到拍照耗时: ', Date.now() - start, '厚度校准耗时: ', Date.now() - beforeFocus);
    this.logger.info('takePhotoForSmartPaper 厚度校准完成');
    const { lastProcessingTime } = ext.deviceInfo;
    if (!lastProcessingTime) return;
    const interval = Math.max(0, Date.now() - lastProcessingTime);
    this.logger.info('lastProcessingTime interval: ', interval);
    if (interval < SMOKE_MS) await sleep(SMOKE_MS - interval);
  }

  /** Runs the focus. If the photo is cancelled, the head stops where it is. */
  private async focusUntil(signal: AbortSignal, focus: () => Promise<void>): Promise<void> {
    const stop = () => this.ext.control.leaveHead();
    signal.throwIfAborted();
    signal.addEventListener('abort', stop, { once: true });
    try {
      await focus();
    } finally {
      signal.removeEventListener('abort', stop);
    }
    signal.throwIfAborted();
  }

  private async focusOn(thickness: number): Promise<void> {
    const { control } = this.ext;
    if (thickness === 0) {
      await control.startReset(false).catch((error) => {
        this.logger.error('startReset error', error);
        throw error;
      });
      return;
    }
    await control
      .handFocus(thickness, false)
      .catch((error) => this.logger.error('takePhotoForSmartPaper handFocus error (ignored)', error));
  }

  async calibrationCompose(_exposure?: unknown, showsMessages = true): Promise<string> {
    const { message } = this.ext;
    // Corrected like the photo under a design, or the lights would be aligned to another place.
    const take = () => this.onlyGetBgImg({ waitTime: 1000, useSharpness: true });
    this.progress.start();
    try {
      const path = await this.inTurn(() => this.withView('marks', take));
      if (showsMessages) message.success('device.lr320.take_photo_success');
      return path;
    } catch (error) {
      if (showsMessages) message.error('device.lr320.take_photo_fail');
      throw error;
    } finally {
      this.progress.finish();
    }
  }
}
