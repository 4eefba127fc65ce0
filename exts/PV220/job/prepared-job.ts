import type { Logger } from '@/common/log';
import { writeWhole } from '@/common/whole-file';
import { drawApart } from '../../printer-core/draw-apart';
import { hasAll } from '../../printer-core/folders';
import { filesOf, printKitOf } from '../../printer-core/phone';
import { CalibrationFailure } from '../calibration/failures';
import { uvFiles } from '../model/files';
import { boardOriginOffset } from '../model/limits';
import type { PrintingPrinter } from '../queue/printing-parts';
import { resolveIccName } from './colour-profile';
import type { DesignChoice } from './element-context';
import type { UvElementRecord } from './element-record';
import type { FilmElement } from './film-checks';
import { getDTFParam } from './film-param';
import { exportFilmPictures } from './film-pictures';
import { untilGivenUp } from './given-up';
import { isRaisedKind } from './ink-layers';
import type { MergeIdsMap } from './merge-elements';
import { createParseDataError } from './parse-data-error';
import { isFilmMode, numberOr, type UvPrintSettings } from './print-settings';
import { type CanvasOffsets, type PrnParam, prnParam } from './prn-param';
import { migrateUserConfigIfNeeded } from './user-config-file';
import { getUVParam } from './uv-elements';
import { getWorkDescData, type WorkDescription } from './work-description';

/** What a job needs to know from the printer's measurements and calibration. */
export interface MeasuredPrinter {
  readonly calibDataManager: {
    getCanvasOffset(defaults: CanvasOffsets): Promise<CanvasOffsets>;
    getXyAxisCalibration(): Promise<boolean>;
    getXyAxisCalibrationCoefficients(): Promise<{ a: number; b: number; c: number }>;
  };
  readonly cisScanManager: {
    runXyAxisAdjustHeight(request: object): Promise<number>;
  };
}

export interface Outcome {
  code: number;
  msg: string;
}

type Owner = 'uv-prepare' | 'dtf-export' | 'preview-3d';

const TAG = '[PV220][processing-flow]';
/** In mm. */
const HEIGHT_TOLERANCE = 1;

/** The files of one job, as the printer's raster image processor takes them. */
export class PreparedJob {
  /** The elements of the design that was prepared last, or of the job that is continued after a power loss. */
  uvElements: UvElementRecord[] = [];
  mergeIdsMap: MergeIdsMap = {};
  dtfElements: FilmElement[] = [];
  prnParamJson: PrnParam | null = null;
  /** The folder with all pictures of a film print. */
  private dtfArtifactsDir?: string;
  private readonly logger: Logger;

  constructor(private readonly ext: PrintingPrinter & MeasuredPrinter) {
    this.logger = ext.createLogger(TAG);
  }

  private get settings(): UvPrintSettings {
    return this.ext.currentModeData;
  }
  private get isFilm(): boolean {
    return isFilmMode(this.settings.mode);
  }

  get isReady(): boolean {
    return this.isFilm ? Boolean(this.ext.designImageData.imgName) : this.uvElements.length > 0;
  }

  /**
   * Whether the prepared files still exist: the phone may have cleared the folder since, and the printer's raster image
   * processor crashes when one is missing. For a film print this is checked when its parameters are written.
   */
  async isStillThere(folder: string): Promise<boolean> {
    if (this.isFilm) return true;
    const names = this.uvElements.flatMap(({ processingType, reliefPara }) => {
      const { layerDes, imgName, depthName, output_name, layerCount } = reliefPara;
      // The printer slices raised elements itself, so it needs their pictures.
      if (isRaisedKind(processingType)) return [layerDes, imgName, depthName];
      // Of flat ones it gets only the slices. On a full phone the slicer may report success without them.
      return [layerDes, ...Array.from({ length: layerCount }, (_, at) => `${output_name}/${at}.png`)];
    });
    return hasAll(this.ext, folder, names);
  }

  discard(): void {
    this.uvElements = [];
    this.mergeIdsMap = {};
    this.dtfElements = [];
    this.dtfArtifactsDir = undefined;
    this.ext.designImageData = {};
  }

  // The job's folder.

  /** Answers whether everything of an earlier job is gone. */
  async clearPreviewDir(folder: string, owner: Owner = 'uv-prepare'): Promise<boolean> {
    if (owner !== 'dtf-export' && folder === this.dtfArtifactsDir) {
      this.logger.warn('本轮 DTF/DTG 整图已就绪，拒绝清空该目录（清掉会让 RIP 读空图崩进程）', folder);
      return false;
    }
    const files = filesOf(this.ext);
    try {
      await files.emptyDirSync(folder).catch(() => files.removeSync(folder));
      return true;
    } catch (error) {
      this.logger.warn('清目录失败，本轮可能读到上一轮的残留产物', folder, owner, error);
      return false;
    }
  }

  // The job's pictures.

  /** A film print is drawn here as one picture. The elements of all other prints are drawn one by one later. */
  async createdPrintSourceImage(folder: string, { exportIds: query }: DesignChoice): Promise<true> {
    const { ext, logger } = this;
    this.discard();
    if (!this.isFilm) return true;
    const clear = () => this.clearPreviewDir(folder, 'dtf-export');
    ext.designImageData = { ...(await exportFilmPictures({ ext, folder, query, logger, clear })) };
    this.dtfArtifactsDir = folder;
    return true;
  }

  /** Draws and slices the elements. For a large design, both take minutes. */
  async drawElements(folder: string, design: DesignChoice, signal?: AbortSignal): Promise<Outcome> {
    if (this.isFilm) {
      if (this.ext.designImageData.imgName) return { code: 0, msg: 'success' };
      this.logger.error('DTF/DTG designImageData 未就绪（整图未导出），中止本轮出图');
      return { code: -1, msg: 'dtf design image not ready' };
    }
    await this.clearPreviewDir(folder);
    return drawApart(this.ext, folder, (apart) => this.sliceElements(apart, design, signal));
  }

  private async sliceElements(folder: string, design: DesignChoice, signal?: AbortSignal): Promise<Outcome> {
    const options = { textureAndReliefDpiRatio: 0.5, textureUpperNormalize: true, signal };
    const drawn = await getUVParam(this.ext, design, folder, options);
    // All elements lie beyond the frame.
    if (drawn.code === 0 && !drawn.data.length) throw createParseDataError('NO_PROCESSABLE_ELEMENT');
    if (drawn.code !== 0) {
      this.logger.error('getUVParam 未产出可用 UV 元素，中止本轮出图', drawn.msg);
      return { code: -1, msg: drawn.msg };
    }
    signal?.throwIfAborted();
    const { code } = await this.getSlicePicture(folder, signal);
    if (code !== 0) return { code: -1, msg: 'create slice picture failed' };
    this.uvElements = drawn.data;
    this.mergeIdsMap = drawn.mergeIdsMap;
    return { code: 0, msg: 'success' };
  }

  async getSlicePicture(folder: string, ordered?: AbortSignal): Promise<Outcome> {
    const text = 'workDes-estimate-and-device-side-rip-source：保留 uv/layers';
    this.logger.log('step:start', text);
    const root = `${folder}/`;
    const kit = printKitOf(this.ext);
    if (!kit.slicePV220ProSync) return { code: -1, msg: 'zqm.slicePV220ProSync not available' };
    const json = `${folder}/${uvFiles.sliceParam}`;
    const slicing = kit.slicePV220ProSync({ dir: root, dst: root, json });
    const answer = (await untilGivenUp(slicing, ordered)) as Partial<Outcome> | undefined;
    return { code: answer?.code ?? 0, msg: answer?.msg ?? '' };
  }

  // The job's parameters.

  async createPrnParamJson(
    folder: string,
    { taskType = 'RIP', onlyWorkDes = false, isInkQuantity = false } = {},
  ): Promise<PrnParam> {
    const { ext, logger, settings, isFilm } = this;
    const files = filesOf(ext);
    await migrateUserConfigIfNeeded({ files, logger, folder });
    let dtf: object | undefined;
    if (isFilm) ({ dtf, elements: this.dtfElements } = await getDTFParam(ext, folder, logger));
    const param = prnParam({
      settings,
      printer: ext.deviceInfo,
      clientId: ext.id,
      time: Date.now(),
      ...{ taskType, onlyWorkDes, isInkQuantity, dtf },
      profile: await this.resolveIccName(),
      canvasOffset: await this.readCanvasOffset(),
      objectHeight: await this.readObjectHeight(!isFilm && !onlyWorkDes),
      elements: isFilm ? [] : this.uvElements,
    });
    const path = `${folder}/${uvFiles.prnParam}`;
    logger.log('write prn param json success', path, param);
    // Never leaves the parameters of an earlier print, as those are for another height.
    await writeWhole(files, path, () => files.writeJSON(path, param));
    this.prnParamJson = param;
    return param;
  }

  private async readObjectHeight(isTilted: boolean): Promise<number> {
    const { z_coord, y_position = 0, heightMeasureChoice } = this.ext.deviceControl.getLiftHeightData() ?? {};
    const tilt = isTilted ? await this.getXyAxisAdjustHeight(y_position, heightMeasureChoice) : 0;
    return numberOr(z_coord, 0) + tilt;
  }

  /**
   * For a job that is continued after a power loss: if something taller lies there now, the heads would strike it. The
   * object itself has grown by what is already printed.
   */
  async isForOtherHeight(folder: string): Promise<boolean> {
    const { public: common } = await filesOf(this.ext).read2JSON<PrnParam>(`${folder}/${uvFiles.prnParam}`);
    const printed = Math.max(0, ...this.uvElements.map(({ printThickness }) => printThickness));
    const growth = common.zValue - (await this.readObjectHeight(!this.isFilm));
    return !(growth >= -HEIGHT_TOLERANCE && growth <= printed + HEIGHT_TOLERANCE);
  }

  resolveIccName(): Promise<string> {
    return resolveIccName(this.ext, this.logger);
  }

  private async readCanvasOffset(): Promise<CanvasOffsets> {
    try {
      return (await this.ext.calibDataManager.getCanvasOffset(boardOriginOffset)) ?? boardOriginOffset;
    } catch (error) {
      this.logger.warn('createPrnParamJson: getCanvasOffset failed, fallback defaults', error);
      return boardOriginOffset;
    }
  }

  /**
   * What is added to the measured height because the plate may be tilted, in mm. Without an answer that is 0: the heads keep
   * a larger distance than the tilt, so the print only gets less sharp.
   */
  async getXyAxisAdjustHeight(yPosition: number, heightMeasureChoice: unknown): Promise<number> {
    const { calibDataManager, cisScanManager } = this.ext;
    const logger = this.ext.createLogger('[下位机RIP]');
    const phase = 'phase:getXyAxisAdjustHeight';
    try {
      if ((await calibDataManager.getXyAxisCalibration()) !== true) {
        logger.log(phase, 'xyAxisCalibration disabled, return 0');
        return 0;
      }
      const { a, b, c } = await calibDataManager.getXyAxisCalibrationCoefficients();
      const request = {
        xyAxisCalibrationA: a,
        xyAxisCalibrationB: b,
        xyAxisCalibrationC: c,
        elements: this.uvElements.map(({ printPos }) => printPos),
        yPosition,
        heightMeasureChoice,
        meshSize: Number(this.settings.meshSize ?? 0) || 0,
      };
      return await cisScanManager.runXyAxisAdjustHeight(request);
    } catch (error) {
      if (error instanceof CalibrationFailure) throw { key: 'height', message: error.code };
      logger.warn(phase, 'failed, fallback to 0', error);
      return 0;
    }
  }

  // How much time and data the print takes.

  getWorkDescData(folder: string, ordered?: AbortSignal): Promise<WorkDescription> {
    const { ext, logger, uvElements, dtfElements } = this;
    return getWorkDescData({ ext, folder, logger, uvElements, dtfElements, ordered });
  }
}
