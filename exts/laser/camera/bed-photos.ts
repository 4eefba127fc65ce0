import { AsyncQueue } from '@/common/queue';
import { sleep, TimeoutError, withTimeout } from '@/common/timing';
import { hasWhole } from '@/common/whole-file';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { withCheckKeys, withDeviceChecks } from '../checks/guard';
import type { PhotoSize } from '../definition/laser-definition';
import type { ResourceFile } from '../definition/resource-path';
import { seriesErrors } from '../series/errors';
import { CameraLights, type SeeingLaser } from './camera-lights';
import { PhotoProgress } from './photo-progress';

const CORRECTION_MS = 60_000;
/** Smoke stays for a while after a job. */
const SMOKE_MS = 8000;
const RELIGHT_MS = 3000;
/** The user has ended it: no failure. */
const CANCELLED = 'canceled';
const PHOTO = 'photo';

const backgroundChecks = withCheckKeys('cloudOnlyBlocked', 'connect', 'focus', 'measure', 'isWorking');
const materialChecks = withDeviceChecks('takePhotoForSmartPaper');

export interface PhotoOptions extends Partial<PhotoSize> {
  stream?: string;
  /** Milliseconds. */
  timeOut?: number;
  showProgressToast?: boolean;
  /** For cameras that can sharpen. */
  useSharpness?: boolean;
  /** Ends the photo at its next step. */
  signal?: AbortSignal;
}

export interface BedPhotoOptions
  extends Pick<PhotoOptions, 'timeOut' | 'useSharpness' | 'showProgressToast' | 'signal'> {
  /** Relative to the app data folder. */
  inPath?: string;
  outPath?: string;
  /** Milliseconds before the shot. */
  waitTime?: number;
  /** The pointer lights stay as they are. */
  keepLaser?: boolean;
  exposure?: number;
  /** As if the machine had no consistency calibration. */
  forceOldAlgo?: boolean;
}

interface MaterialView {
  /** In percent. */
  fillLight: number;
  /** In mm. */
  thickness: number;
  signal: AbortSignal;
}

/** Photos of the bed: as backdrop of the design, for the recognition of material, and for calibrations. */
export class BedPhotos extends CameraLights {
  takePhotoAbortController?: AbortController;
  /** Lights and exposure are those of one photo at a time. */
  private readonly turns = new AsyncQueue();
  private readonly progress: PhotoProgress;
  private relight?: ReturnType<typeof setTimeout>;
  private backdrop = '';
  /** The last photo shows how the camera hangs: it is not bent by the consistency calibration. */
  isUnbent = false;

  constructor(ext: SeeingLaser) {
    super(ext);
    this.progress = new PhotoProgress(ext);
  }

  get takingPhoto(): boolean {
    return this.progress.isRunning;
  }

  protected inTurn<T>(use: () => Promise<T>): Promise<T> {
    return this.turns.pushAsync(async () => {
      await this.otherView;
      return use();
    });
  }

  /** Once no photo is being taken. */
  protected whenFree(): Promise<void> {
    return this.turns.drain();
  }

  notifyTakePhotoProgress(percent: number, isStart = false): void {
    if (isStart) this.progress.start();
    else this.progress.report(percent);
  }

  notifyTakePhotoFinish(): void {
    this.progress.finish();
  }

  // One photo.

  async takeGlobalPhoto({
    width,
    height,
    stream = '0',
    timeOut = 30_000,
    showProgressToast = true,
    signal,
  }: PhotoOptions): Promise<Blob> {
    const { useNewProtocol, apis } = this.ext;
    const size = { width, height, stream };
    const filename = useNewProtocol ? await this.snap(size) : undefined;
    signal?.throwIfAborted();
    const abort = new AbortController();
    const cancel = () => abort.abort();
    signal?.addEventListener('abort', cancel, { once: true });
    this.takePhotoAbortController = abort;
    try {
      const photo = await apis!.captureGlobalImage!<unknown>({
        params: { ...size, ...(filename !== undefined && { filename }) },
        timeout: timeOut,
        signal: abort.signal,
        onDownloadProgress: ({ progress = 0 }) => this.follow(progress, showProgressToast),
      });
      // A transfer that breaks off answers with what went wrong.
      if (photo instanceof Blob) return photo;
      throw photo;
    } catch (error) {
      this.logger.error('takeGlobalPhoto err', error);
      this.progress.finish();
      throw abort.signal.aborted ? new Error(CANCELLED) : error;
    } finally {
      signal?.removeEventListener('abort', cancel);
    }
  }

  /** The camera keeps the photo under the name that it answers. */
  private async snap(size: { stream: string } & Partial<PhotoSize>): Promise<unknown> {
    const { camera, cameraSnap } = this.ext.apis!;
    await camera!({ params: size });
    const name = size.stream === '0' ? 'main' : 'deep';
    return (await cameraSnap!<{ filename?: unknown }>({ params: { name } })).filename;
  }

  private follow(share: number, isShown: boolean): void {
    const percent = Math.floor(share * 100);
    this.logger.info('takeGlobalPhoto percent', percent);
    if (isShown && !this.ext.deviceInfo.autoFocusLoading) this.progress.report(percent);
  }

  /** Whatever step it is at. */
  cancelTakePhoto(): void {
    this.ext.runs.cancel(new Error(CANCELLED), PHOTO);
    this.takePhotoAbortController?.abort();
    this.takePhotoAbortController = undefined;
  }

  takeSmartPaperPhoto(options: PhotoOptions = {}): Promise<Blob> {
    return this.takeGlobalPhoto({ ...this.captureSize, ...options });
  }

  getExpectedCaptureSize(): { width: number; height: number } {
    const { width, height } = this.captureSize;
    return { width: Number(width), height: Number(height) };
  }

  private get captureSize(): PhotoSize {
    const { PHOTO_RATIO_NORMAL, PHOTO_RATIO_REDUCTION } = this.ext.config;
    if (!this.ext.needHalfResolution) return PHOTO_RATIO_REDUCTION;
    const half = (length: string) => String(Number(length) / 2);
    return { width: half(PHOTO_RATIO_NORMAL.width), height: half(PHOTO_RATIO_NORMAL.height) };
  }

  /** Brings the file to the size that the kit corrects; what came from the camera stays beside it. */
  async resizeIfNeeded(path: string): Promise<void> {
    const { fileHelper, isCostReduction, config } = this.ext;
    const newFile = path.replace(/(\.[^./]*)?$/, '.original1$1');
    await fileHelper
      .copyFileToNewFile({ oldFile: path, newFile })
      .catch((error) => this.logger.error('resizeIfNeeded backup failed', error));
    const imgPath = this.fullPath(path);
    if (isCostReduction && config.turnsReducedPhotos) {
      const { width, height } = config.PHOTO_RATIO_NORMAL;
      const options = { imgPath, dstPath: imgPath, angle: 180, dstW: Number(width), dstH: Number(height) };
      // Unturned, it would show the bed upside down.
      return assertDone(await this.ext.zqm.ResizeRoteImgSync(options));
    }
    const { width, height } = config.PHOTO_RATIO_REDUCTION;
    await fileHelper.resizeAndSaveImage(imgPath, imgPath, Number(width), Number(height));
  }

  protected fullPath(path: string): string {
    return `${this.ext.appDataPath}/${path}`;
  }

  protected fileOf(name: ResourceFile): string {
    return this.ext.snResourcePath[name];
  }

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
    const { control, fileHelper } = this.ext;
    const { signal } = photo;
    const start = Date.now();
    await this.controlExposure(exposure);
    if (!keepLaser) await control.switchLaser(false);
    if (waitTime) await sleep(waitTime);
    signal?.throwIfAborted();
    this.logger.info('onlyGetBgImg 曝光到拍照耗时: ', Date.now() - start);
    const image = await this.takeSmartPaperPhoto(photo);
    if (!keepLaser) await control.switchLaser(true);
    signal?.throwIfAborted();
    await fileHelper.writeData(this.fullPath(inPath), image);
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
    // A full phone may keep the kit from writing, which need not say so: the design would lie on the last photo.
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
    return correctedImageUrl;
  }

  /** Who can't tell must not say no: the design would be burnt beside the place that the user has chosen for it. */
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

  /** Lays a photo of the bed under the design. Nothing comes of a second call while one runs, or of a cancelled one. */
  setBackGroundImg(
    waitTime?: number,
    showProgress = true,
    forceOldAlgo = false,
    tellsSuccess = showProgress,
  ): Promise<string | undefined> {
    return backgroundChecks.run(this.ext, async () => {
      const { ext } = this;
      if (ext.deviceInfo.cameraLoading) return undefined;
      ext.updateDeviceInfo({ cameraLoading: true });
      if (showProgress) this.progress.start();
      const run = ext.runs.begin(PHOTO, { second: 'beside' });
      const { signal } = run;
      const options = { timeOut: 60_000, waitTime, showProgressToast: showProgress, forceOldAlgo, signal };
      try {
        const path = await this.inTurn(async () => {
          await this.prepareBackground(signal);
          return this.onlyGetBgImg(options);
        });
        // A calibration's own photo is uncorrected, and the last one shows what was cleared away for it.
        if (forceOldAlgo) ext.emit('CLEAN_CANVAS_BACK_DROP');
        else await this.showBackdrop(path);
        if (tellsSuccess) ext.message.success('device.lr320.take_photo_success');
        return path;
      } catch (error) {
        // Who turns to another machine wants no photo of this one either.
        const isUnwanted = signal.aborted && ext.connected;
        return this.raisePhotoFailure(isUnwanted ? new Error(CANCELLED) : error);
      } finally {
        await run.end();
        ext.updateDeviceInfo({ cameraLoading: false });
        this.progress.finish();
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

  /** Not into a job that has begun meanwhile, and behind the next photo or move. */
  protected relightLater(): void {
    clearTimeout(this.relight);
    this.relight = setTimeout(() => {
      const { connected, isInProcessing, runs, control } = this.ext;
      if (!connected || isInProcessing) return;
      if (runs.isUnderWay()) return this.relightLater();
      control.switchLaser(true).catch((error) => this.logger.error('switchLaser', error));
    }, RELIGHT_MS);
  }

  // For the recognition of material, and for calibrations.

  /** Answers the path of the photo as the camera took it. */
  takePhotoForSmartPaper({ fillLight = 50, thickness = 0 } = {}): Promise<string> {
    return materialChecks.run(this.ext, async () => {
      const run = this.ext.runs.begin(PHOTO, { second: 'beside' });
      const { signal } = run;
      try {
        await this.prepareMaterial({ fillLight, thickness, signal });
        signal.throwIfAborted();
        return await this.inTurn(() => this.takeMaterialPhoto(signal));
      } catch (error) {
        this.logger.error('takePhotoForSmartPaper error', error);
        throw error;
      } finally {
        await run.end();
        this.progress.finish();
        this.relightLater();
      }
    });
  }

  private async takeMaterialPhoto(signal: AbortSignal): Promise<string> {
    const path = this.fileOf('capture');
    const photo = await this.takeSmartPaperPhoto({ useSharpness: true, signal });
    await this.ext.fileHelper.writeData(this.fullPath(path), photo);
    await this.resizeIfNeeded(path);
    signal.throwIfAborted();
    return path;
  }

  private async prepareMaterial({ fillLight, thickness, signal }: MaterialView): Promise<void> {
    const { ext } = this;
    const start = Date.now();
    const quietly = (task: Promise<unknown>) => task.catch((error) => this.logger.error('light', error));
    if (ext.deviceInfo.fillLight !== fillLight) void quietly(this.setFillLight(fillLight));
    void quietly(this.controlExposure());
    await sleep(500);
    if (ext.isFrame) await ext.stopWalkBorder();
    const beforeFocus = Date.now();
    await this.focusUntil(signal, () => this.focusOn(thickness));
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

  /** A photo that is cancelled leaves the head where it is. */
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
    // Corrected as the photo under a design is, or the lights would be aligned to another place.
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

/** The kit says by its code whether it has written the picture; the one before it would pass for new. */
function assertDone(answer: { code?: number } | undefined): void {
  if (answer?.code) throw new Error(`the kit failed with ${answer.code}`);
}
