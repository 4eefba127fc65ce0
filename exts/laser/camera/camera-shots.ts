import { AsyncQueue } from '@/common/queue';
import { writeDataAnew } from '@/common/whole-file';
import { warnOnAllScreens } from '@/ext-framework/core/messages/native-warning';
import { isLidOpen } from '../checks/lid-and-link';
import type { PhotoSize } from '../definition/laser-definition';
import type { ResourceFile } from '../definition/resource-path';
import { CameraLights, type SeeingLaser } from './camera-lights';
import { PhotoProgress } from './photo-progress';

/** The reason when the user has cancelled a photo, which is no failure. */
export const CANCELLED = 'canceled';
export const PHOTO = 'photo';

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

/** Takes one photo, and stores it in the size that the kit corrects. */
export class CameraShots extends CameraLights {
  takePhotoAbortController?: AbortController;
  /** One photo at a time, as each needs its own lights and exposure. */
  private readonly turns = new AsyncQueue();
  protected readonly progress: PhotoProgress;
  /** During the last photo of the bed the lid was open, in which the camera hangs. */
  private isAskew = false;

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

  /** Settles when no photo is being taken. */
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
      // A transfer that breaks off answers with its error in place of the photo.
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

  /** Takes a photo, which the camera keeps under the name that it answers. */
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

  /** Cancels the photo at any step. */
  cancelTakePhoto(): void {
    this.ext.runs.cancel(new Error(CANCELLED), PHOTO);
    this.takePhotoAbortController?.abort();
    this.takePhotoAbortController = undefined;
  }

  async takeSmartPaperPhoto(options: PhotoOptions = {}): Promise<Blob> {
    const { ext } = this;
    // The lid counts as open until the machine has told its state, so it is asked.
    if (isLidOpen(ext)) await ext.reader.renewPart('gapStatus');
    const wasOpen = isLidOpen(ext);
    const photo = await this.takeGlobalPhoto({ ...this.captureSize, ...options });
    this.isAskew = wasOpen || isLidOpen(ext);
    return photo;
  }

  /** A design that is laid on such a photo would be burnt beside its place. */
  protected warnOfOpenLid(): boolean {
    if (this.isAskew) warnOnAllScreens(this.ext, 'device.laser.photo_through_open_lid');
    return this.isAskew;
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

  protected keepPhoto(path: string, photo: Blob): Promise<void> {
    return writeDataAnew(this.ext.fileHelper, this.fullPath(path), photo);
  }

  /** Brings the file to the size that the kit corrects. The original is kept beside it. */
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
      // Without the turn, the bed would be upside down.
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
}

/** Fails if the kit has not written the picture: otherwise the last one would pass for the new one. */
export function assertDone(answer: { code?: number } | undefined): void {
  if (answer?.code) throw new Error(`the kit failed with ${answer.code}`);
}
