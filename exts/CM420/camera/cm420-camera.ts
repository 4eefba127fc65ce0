import { watch } from 'vue';
import { failureText } from '@/common/failure-text';
import { hasPassed, sleep } from '@/common/timing';
import { inTurn, writeDataAnew } from '@/common/whole-file';
import { assertInLan } from '@/ext-framework/core/checks/common-check-rules';
import { isDeviceCancellation } from '@/ext-framework/core/reports/topic-waits';
import { PieceMeasurement } from '@/ext-framework/core/state/piece-measurement';
import { checkCameraCalibData, ensureCameraCalibFile } from '../calibration/camera-calibration';
import { accurateMeasure, whileMeasuring } from '../calibration/measuring';
import { type PhotoFile, photoFolderPath, photoPath } from '../calibration/photo-folder';
import { gavroStates } from '../device/borrowed-states';
import type { Cm420Ext } from '../device/cm420-ext';
import { filenameIn } from '../device/device-log';
import type { Point } from '../device/motion';
import { refuse, requireProcessHead } from '../device/order-checks';
import { throwIfCanceled } from '../device/user-operation';
import { headOf } from '../heads';
import {
  type Area,
  type Cell,
  centredPhoto,
  FAR_POSITION,
  fitsOnePhoto,
  headTargetOf,
  isOutside,
  measuredPlace,
  NEAR,
  planGrid,
  processableArea,
  pullBack,
  roundTenth,
} from './geometry';
import { CorrectFunction, correctImage } from './image-correction';
import { stitchTiles, type Tile } from './stitching';

export type { Area } from './geometry';
export type PhotoPoint = Point & { isCancel?: boolean };
export interface PhotoOptions {
  /** Takes the last picture again. */
  isRefresh?: boolean;
  signal?: AbortSignal;
}

/** A picture, and its place on the bed. */
export interface Photo extends Area {
  diskPath: string;
}

const FAR_SIZE = { width: 2592, height: 1944 };
const LIGHT = { near: 200, far: 1000 };
const FAR_LIGHT_MS = 2000;
/** After this time, something else probably lies on the bed. */
const PICTURE_MS = 12 * 3_600_000;
/** The head swings a little after each move. */
const SETTLE_MS = 300;
/** The rest of the progress is for joining the pictures. */
const CAPTURE_PERCENT = 90;
const DEFAULT_POINT: Point = { x: 100, y: 100 };
const DEFAULT_AREA: Area = { x: 80, y: 60, width: 120, height: 90 };

const nearJob = { correctKey: 'localCorrect', funtion: CorrectFunction.NEAR } as const;
const farJob = { correctKey: 'globalCorrect', funtion: CorrectFunction.FAR } as const;

interface MediaConnector {
  openMediaStream?(camera: string): Promise<unknown>;
  closeMediaStream?(): Promise<unknown>;
}

function refuseUncalibrated(ext: Cm420Ext): never {
  // The calibration can only be read over the LAN, so without it that is what the user has to be told.
  assertInLan(ext);
  return refuse(ext, 'device.cm420.cameraNotCalibrated', 'info');
}

interface Measured {
  thickness: number;
  outOfSight: number;
  isExchanged: boolean;
  at: number;
}

/** What the machine's cameras see, corrected so that it fits the design. */
export class Cm420Camera {
  lastLocalPosition?: Point;
  /** Counts how often the lid was opened or the link lost: each time, somebody may have put in another piece. */
  outOfSight = 0;
  /** The last measured thickness. A thickness that the user has typed since counts more. */
  private readonly measured: PieceMeasurement<Measured>;

  constructor(readonly ext: Cm420Ext) {
    this.measured = new PieceMeasurement(ext, 'measuredThickness');
    watch(
      () => ext.deviceInfo.lidState === true || ext.deviceInfo.connected === false,
      () => {
        this.outOfSight++;
      },
      { flush: 'sync' },
    );
    watch(
      () => ext.deviceInfo.lidState === true,
      () => {
        this.measured.amend({ isExchanged: true });
      },
      { flush: 'sync' },
    );
  }

  // The whole bed.

  async setBackGroundImg(showToast = true, signal?: AbortSignal): Promise<string | undefined> {
    const { ext } = this;
    await requireProcessHead(ext, signal);
    if (!(await checkCameraCalibData(ext, 'global'))) {
      if (showToast) refuseUncalibrated(ext);
      return undefined;
    }
    return this.whileLoading(async () => {
      await this.produceGlobalSrc(signal);
      return this.correctOrFallback(this.getThickness(), farJob);
    });
  }

  async produceGlobalSrc(signal?: AbortSignal): Promise<void> {
    const { ext } = this;
    assertInLan(ext);
    await ext.motion.gotoPosition(FAR_POSITION, { signal });
    throwIfCanceled(signal);
    await ext.settings.setFillLight('far', LIGHT.far);
    await sleep(FAR_LIGHT_MS);
    await this.writeBlob('globalSrc', await this.captureFar(signal));
  }

  /** Corrects the last far picture again, for material of another thickness. */
  async correctBgImgWithThickness(thickness = this.getThickness()): Promise<string | undefined> {
    const { appDataPath, fileHelper } = this.ext;
    const source = photoPath(this.ext, 'globalSrc').replace(`${appDataPath}/`, '');
    // The question for the file belongs to the turn: its answers may come in another order than the thicknesses.
    return inTurn(photoPath(this.ext, farJob.correctKey), async () => {
      const taken = await fileHelper.statFile(source);
      // The file may be left from an earlier start of the app.
      if (!taken || hasPassed(PICTURE_MS, taken.mtimeMs || Date.now())) return undefined;
      return this.whileLoading(() => correctImage(this.ext, thickness, farJob));
    });
  }

  // The near camera.

  async takeLocalPhoto(
    wanted?: PhotoPoint,
    { isRefresh, signal }: PhotoOptions = {},
  ): Promise<Photo | undefined> {
    await this.requireNearCamera(signal);
    const point = isRefresh ? this.lastLocalPosition : (wanted ?? DEFAULT_POINT);
    if (!point || (point as PhotoPoint).isCancel) return undefined;
    return this.takePhotoAt(pullBack(point, processableArea(headOf(this.ext))), signal);
  }

  private async takePhotoAt(point: Point, signal?: AbortSignal): Promise<Photo | undefined> {
    const { ext } = this;
    if (isOutside(point)) refuse(ext, 'device.cm420.localPhotoOutRange', 'error');
    return this.whileSeeingNear(async (light) => {
      if (!(await this.knowThickness({ ...point, ...NEAR }, signal))) return undefined;
      await light();
      await this.writeBlob('localSrc', await this.photographAt(point, signal));
      const diskPath = await this.correctOrFallback(this.getThickness(), nearJob);
      this.lastLocalPosition = point;
      return { diskPath, ...point, ...NEAR };
    });
  }

  async fetchMultiple(wanted = DEFAULT_AREA, signal?: AbortSignal): Promise<Photo | undefined> {
    const { ext } = this;
    await this.requireNearCamera(signal);
    const [x, y] = [roundTenth(wanted.x), roundTenth(wanted.y)];
    const area = { x, y, width: roundTenth(wanted.width), height: roundTenth(wanted.height) };
    if (!(area.width > 0 && area.height > 0)) return undefined;
    const folder = `${photoFolderPath(ext)}/close_multiple`;
    await ext.fileHelper.emptyAppDirSync(folder).catch(() => undefined);
    const reachable = processableArea(headOf(ext));
    if (fitsOnePhoto(area)) return this.takePhotoAt(centredPhoto(area, reachable), signal);

    const grid = planGrid(area, reachable);
    if (grid.some(isOutside)) refuse(ext, 'device.cm420.selectAreaOutside');
    try {
      return await this.whileSeeingNear(async (light) => {
        if (!(await this.knowThickness(area, signal))) return undefined;
        await light();
        const tiles = await this.takeTiles(grid, folder, signal);
        const diskPath = await this.runStitch(tiles, area);
        this.lastLocalPosition = { x, y };
        return { diskPath, ...area };
      });
    } catch (error) {
      if (isDeviceCancellation(error)) ext.logInfo('[cm420 camera] ended by the user');
      throw error;
    }
  }

  private async takeTiles(grid: readonly Cell[], folder: string, signal?: AbortSignal): Promise<Tile[]> {
    const { ext } = this;
    await ensureCameraCalibFile(ext, 'localCalib');
    this.emitStitchProgress(0, grid.length);
    const tiles: Tile[] = [];
    for (const [index, cell] of grid.entries()) {
      const source = `${folder}/src_${index}.jpg`;
      await ext.fileHelper.writeData(source, await this.photographAt(cell, signal));
      const path = await this.correctTileKeepOriginal(source, `${folder}/correct_${index}.jpg`);
      tiles.push({ ...cell, path });
      this.emitStitchProgress(index + 1, grid.length);
    }
    throwIfCanceled(signal);
    return tiles;
  }

  /** An uncorrected tile would show everything beside its place, so a failed correction fails the picture. */
  async correctTileKeepOriginal(
    source: string,
    target: string,
    thick = this.getThickness(),
  ): Promise<string> {
    const { fileHelper } = this.ext;
    const input = photoPath(this.ext, 'localSrc');
    // Removed first: a full phone may report a copy that it hasn't made, and the last tile would pass for this one.
    await fileHelper.removeSync(input);
    await fileHelper.copy(source, input);
    await fileHelper.copy(await this.correctOrFallback(thick, nearJob), target);
    return target;
  }

  async runStitch(tiles: readonly Tile[], area: Area): Promise<string> {
    try {
      return await stitchTiles(this.ext, tiles, area);
    } catch (error) {
      this.ext.logError('[cm420 camera] stitch', failureText(error));
      return refuse(this.ext, 'device.cm420.stitchFailed', 'error');
    }
  }

  private async photographAt(point: Point, signal?: AbortSignal): Promise<Blob> {
    throwIfCanceled(signal);
    await this.ext.motion.gotoPosition({ ...headTargetOf(point), z: 0 }, { signal });
    throwIfCanceled(signal);
    await sleep(SETTLE_MS);
    return this.captureNear(signal);
  }

  // For both cameras.

  /**
   * One after the other, as all corrected pictures of a camera share a file: one for an earlier thickness must not end last.
   */
  correctOrFallback(thick: number, job: { correctKey: PhotoFile; funtion: number }): Promise<string> {
    return inTurn(photoPath(this.ext, job.correctKey), () => correctImage(this.ext, thick, job));
  }

  private async requireNearCamera(signal?: AbortSignal): Promise<void> {
    await requireProcessHead(this.ext, signal);
    if (await checkCameraCalibData(this.ext, 'local')) return;
    refuseUncalibrated(this.ext);
  }

  private async whileLoading<T>(run: () => Promise<T>): Promise<T> {
    this.setCameraLoading(true);
    try {
      return await run();
    } finally {
      this.setCameraLoading(false);
    }
  }

  /** In the end the machine always leaves its measuring mode and switches the light off, also after a failure. */
  private whileSeeingNear<T>(work: (light: () => Promise<void>) => Promise<T>): Promise<T> {
    const { ext } = this;
    assertInLan(ext);
    const { nearLight } = gavroStates(ext);
    return this.whileLoading(() =>
      whileMeasuring(ext, (run) => work(() => run.borrow(nearLight, LIGHT.near))),
    );
  }

  /** Takes `outOfSight` from before the measurement: if it has changed since, another piece may lie there. */
  noteMeasured(outOfSight: number): void {
    const isExchanged = outOfSight !== this.outOfSight;
    const { thickness = 0 } = this.ext.deviceInfo;
    this.measured.note({ thickness, outOfSight, isExchanged, at: Date.now() });
  }

  /** Whether the thickness in force was typed by the user, and not measured. */
  private get isThicknessTyped(): boolean {
    const { isOfThisStart, value: last } = this.measured;
    if (!last) return true;
    // After a new start of the app no thickness is set, so none was typed.
    if (!isOfThisStart && !this.hasProcessThickness()) return false;
    // The native screens may have rounded the measured value.
    return Math.abs(last.thickness - this.getThickness()) > 0.1;
  }

  /** The measured thickness of what lies on the bed now, in mm. A lost link doesn't count: that exchanges no piece. */
  get measuredNow(): number | undefined {
    const { value: last } = this.measured;
    return this.isThicknessTyped || last?.isExchanged ? undefined : last?.thickness;
  }

  /** Measures the thickness if necessary, as thick material is nearer to the camera. If that fails, the user is told. */
  private async knowThickness(area: Area, signal?: AbortSignal): Promise<boolean> {
    const { ext, isThicknessTyped, measured: last, outOfSight } = this;
    const isOld = last.isOfThisStart && !isThicknessTyped && last.value?.outOfSight !== outOfSight;
    if (this.hasProcessThickness() && !isOld) return true;
    const place = measuredPlace(area, processableArea(headOf(ext)));
    try {
      const measured = await accurateMeasure(ext, place, { manageMeasureMode: false, signal });
      if (measured.code === 0 && measured.distance > 0) {
        // The place may lie beside the piece, where there is no thickness to measure.
        if (this.hasProcessThickness() && !measured.thickness) return true;
        ext.backfillProcessThickness(measured.thickness);
        this.noteMeasured(outOfSight);
        return true;
      }
    } catch (error) {
      if (isDeviceCancellation(error)) throw error;
      ext.logWarn('[cm420 camera] thickness', failureText(error));
    }
    this.emitMeasureFailedToast();
    return false;
  }

  getThickness(): number {
    return Number(this.ext.deviceInfo.thickness) || 0;
  }
  hasProcessThickness(): boolean {
    return this.ext.deviceInfo.thickness !== undefined;
  }
  setCameraLoading(cameraLoading: boolean): void {
    this.ext.updateDeviceInfo({ cameraLoading });
  }
  emitMeasureFailedToast(): void {
    this.ext.emitExtMsg('ext:native:toast', { text: 'device.measure_guide.failed', type: 'error' });
  }
  emitStitchProgress(current: number, total: number): void {
    if (!total) return;
    const percent = Math.floor((current / total) * CAPTURE_PERCENT);
    this.ext.emitExtMsg('ext:cm420:cameraCaptureProgress', { scene: 'stitch', percent, current, total });
  }

  async captureFar(signal?: AbortSignal): Promise<Blob> {
    const photo = await this.resolveSnapBlob(await this.ext.apis!.captureGlobalImage!(), 'far', signal);
    await this.assertGlobalSrcSize(photo);
    return photo;
  }
  async captureNear(signal?: AbortSignal): Promise<Blob> {
    return this.resolveSnapBlob(await this.ext.apis!.captureLocalImage!(), 'near', signal);
  }
  /**
   * Downloads a picture. A cancel waits for the end of the download, as otherwise the machine would stay in its measuring
   * mode, with the light on.
   */
  async resolveSnapBlob(answer: unknown, label: string, signal?: AbortSignal): Promise<Blob> {
    const filename = filenameIn(answer);
    if (!filename) throw new Error(`[cm420 camera] no picture of the ${label} camera`);
    const download = this.ext.apis!.downloadImage!<Blob | undefined>({
      params: { filetype: 5, filename },
      signal,
    });
    const photo = await download.finally(() => throwIfCanceled(signal));
    if (!photo?.size) throw new Error(`[cm420 camera] an empty picture of the ${label} camera`);
    return photo;
  }

  /** The algorithm kit finds the rings on the bed by their pixels, so the picture must have the right size. */
  async assertGlobalSrcSize(photo: Blob): Promise<void> {
    let size: { width: number; height: number };
    try {
      const bitmap = await createImageBitmap(photo);
      size = { width: bitmap.width, height: bitmap.height };
      bitmap.close();
    } catch (error) {
      this.ext.logWarn('[cm420 camera] size not read', failureText(error));
      return;
    }
    if (size.width !== FAR_SIZE.width || size.height !== FAR_SIZE.height) {
      throw new Error('远景源图尺寸不正确');
    }
  }

  private writeBlob(file: PhotoFile, photo: Blob): Promise<void> {
    return writeDataAnew(this.ext.fileHelper, photoPath(this.ext, file), photo);
  }

  /** The live picture has a connection of its own. */
  async streamLive(camera: string, action: 'start' | 'stop'): Promise<void> {
    const connector = this.ext.connector as MediaConnector | undefined;
    await (action === 'start' ? connector?.openMediaStream?.(camera) : connector?.closeMediaStream?.());
  }
}
