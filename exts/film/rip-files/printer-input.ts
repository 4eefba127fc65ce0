import { makeAsSaved } from '@/common/as-saved';
import { isSafePathPart } from '@/common/ids';
import type { Logger } from '@/common/log';
import { pageState } from '@/common/page-state';
import { isRecord, type PlainRecord } from '@/common/records';
import { withTimeout } from '@/common/timing';
import { writePrinterCalibration } from '../../printer-core/calibration-file';
import { drawApart } from '../../printer-core/draw-apart';
import { copyFile, listFolder } from '../../printer-core/folders';
import { readModeData } from '../../printer-core/mode-data';
import { filesOf, nativeProcessing, type PrinterFiles, printKitOf } from '../../printer-core/phone';
import { hasRetainedWhite, kitPrintOptions, type PrintImageSettings } from '../../printer-core/print-image';
import { readZipPath } from '../../printer-core/rip-transfer';
import type { FilmPrinter } from '../film-printer';
import { BASE_PROFILE, chooseProfile, printerProfileName } from './colour-profiles';
import { defaultFilmPrinterCali } from './default-calibration';
import { printedPictures, readDesignImage } from './design-image';
import { PrintFile } from './file-names';
import { noteKitWork } from './kit-works';
import { readNozzleSetting, renewNozzleSetting } from './nozzle-setting';
import { PrintFolder } from './print-folders';
import { type DeviceModeData, withDefaults } from './print-settings';
import { type DesignImage, type PrintHost, printerPrnParam } from './prn-param';

export interface ExportRequest {
  isWalkBorder?: boolean;
  /** Empty for all displays. */
  displayIds?: string[];
  /** The signal of the order that the design is prepared for. */
  signal?: AbortSignal;
}

/** The limit for working out what a print needs. Making its data may take hours. */
export const ESTIMATE_MS = 600_000;
const DEFAULT_HALFTONE = 'FLOYD_TYPE';
const FULL_PATH_HOST = /^localhost\//;

/** The printer for which a design was prepared last. That design may still be open. */
const latest = () => pageState<{ by?: PrinterInput }>('film-latest-design', () => ({}));

/**
 * Collects what the printer needs to make the print data itself. All files go to the printer's own folder, which is packed
 * then. Most steps that fail are only logged, but without pictures, parameters or the printer's calibration there is no job.
 */
export class PrinterInput {
  /** The pictures of the design that was prepared last. */
  designImageData?: DesignImage;

  readonly folder: PrintFolder;

  constructor(readonly ext: FilmPrinter) {
    this.folder = new PrintFolder(ext);
  }

  protected get files(): PrinterFiles {
    return filesOf(this.ext);
  }

  protected staged(name: string): string {
    return `${this.ext.ripPreviewPath}/${name}`;
  }

  protected logger(step: string): Logger {
    return this.ext.createLogger(`[${this.ext.id}-${step}调试]`);
  }

  /** The settings of the open project's canvas. */
  getCurrentModeData(): Promise<DeviceModeData> {
    return readModeData(this.ext.canvasId, this.logger('getCurrentModeData'));
  }

  /** The film that the prepared print is for. If its design is still open, the film that is chosen there now. */
  async readPreparedFilm(): Promise<number | undefined> {
    const { material } = latest().by === this ? await this.getCurrentModeData() : {};
    return material ?? this.folder.readPreparedFilm();
  }

  /** With the default settings, the design would come out in other colours or not mirrored. */
  private async requireModeData(): Promise<DeviceModeData> {
    const settings = await this.getCurrentModeData();
    if (Object.keys(settings).length) return settings;
    throw new Error('the phone does not tell how the design is to be printed');
  }

  /** Answers what the phone has told about the pictures, or undefined when there is nothing to print. */
  exportPrintImgForRip(request: ExportRequest = {}): Promise<PlainRecord | undefined> {
    const make = () => this.makeInput(request);
    // Makes sure that the project is saved: otherwise the preview would show the new design, but the old one would be
    // printed.
    return this.folder.prepare(() =>
      makeAsSaved(this.files, this.ext.vyxFilePath, { make, ordered: request.signal }),
    );
  }

  private async makeInput({ displayIds, signal }: ExportRequest): Promise<PlainRecord | undefined> {
    const { ext } = this;
    const logger = this.logger('exportPrintImg');
    this.designImageData = undefined;
    await this.removeOldInput(logger);
    const settings = withDefaults(await this.requireModeData());
    latest().by = this;
    await this.folder.notePreparedFilm(settings.material);
    const { print, preview } = kitPrintOptions(settings, { canvasId: ext.canvasId, displayIds });
    if (!ext.vyxFilePath) {
      logger.error('中止：vyxFilePath 为空');
      return undefined;
    }
    const draw = (optionsFile: string, options: object, kept?: string[]) => {
      const drawIn = (folder: string) => this.exportImages(folder, optionsFile, options, logger);
      return drawApart(ext, ext.ripPreviewPath, drawIn, kept);
    };
    const answer = await draw(PrintFile.OPTIONS, print);
    if (!answer) return undefined;
    // Each step may take the phone minutes, and the next design waits for this one. So a cancel takes effect between the
    // steps.
    signal?.throwIfAborted();
    try {
      const image = readDesignImage(answer);
      await this.assertDrawn(image, settings);
      this.designImageData = image;
    } catch (error) {
      logger.error('meta 解析/designImageData 设置失败', error);
      return undefined;
    }
    // The preview is coarser and has the colour strips, but the phone may give its pictures the same names.
    const { imgName, whiteLayerImgName, retainedWhiteImgName = '' } = this.designImageData;
    const printed = [imgName, whiteLayerImgName, retainedWhiteImgName];
    if (!(await draw(PrintFile.PREVIEW_OPTIONS, preview, printed).catch(() => undefined))) {
      logger.error('预览图(第二次)出图失败');
    }
    logger.log('outputDir 产出文件=', await this.listStaged());
    // Read before drawing, as the user may change the settings meanwhile.
    await this.createPrnParamForRip(settings);
    await this.writePrinterCaliForRip();
    signal?.throwIfAborted();
    await this.generateWorkDesForRip();
    return answer;
  }

  /**
   * The kit may name pictures that it has not written, and the print would come out without them. A print without white ink
   * needs no white picture. An answer without a size names no pictures at all.
   */
  private async assertDrawn(image: DesignImage, settings: PrintImageSettings): Promise<void> {
    const isTold = Number(image.canvasWidth) > 0 && Number(image.canvasHeight) > 0;
    if (!isTold) throw new Error('the phone does not tell what it has drawn');
    const { whiteInkLayer } = settings;
    const print = { ...image, whiteInkLayer, isRetainedWhite: hasRetainedWhite(settings) };
    for (const name of printedPictures(print)) {
      if (!(await this.files.exists(this.staged(name)))) throw new Error(`${name} is missing`);
    }
  }

  /** Files of the design before must not be printed. */
  private async removeOldInput(logger: Logger): Promise<void> {
    for (const path of await this.listStaged()) {
      await this.files.removeSync(path).catch((error) => logger.error('清理旧文件失败', path, error));
    }
  }

  private listStaged(): Promise<string[]> {
    return listFolder(this.ext, this.ext.ripPreviewPath);
  }

  private async exportImages(
    outputDir: string,
    optionsFile: string,
    options: object,
    logger: Logger,
  ): Promise<PlainRecord | undefined> {
    const { vyxFilePath: vyxFile } = this.ext;
    const kit = printKitOf(this.ext);
    if (!kit.exportPrintImg) {
      logger.error('中止：zqm.exportPrintImg 不存在');
      return undefined;
    }
    const optConfig = `${outputDir}/${optionsFile}`;
    try {
      await this.files.writeJSON(optConfig, options);
    } catch (error) {
      logger.error('optConfig 写盘失败', error);
      return undefined;
    }
    try {
      const answer = await kit.exportPrintImg({ vyxFile, outputDir, optConfig });
      if (isRecord(answer) && !answer.code) return answer;
      throw answer;
    } catch (error) {
      logger.error('exportPrintImg 调用异常', error);
      return undefined;
    }
  }

  async createPrnParamForRip(told?: DeviceModeData): Promise<void> {
    const { ext, designImageData } = this;
    const logger = this.logger('prnParam');
    if (!designImageData) {
      logger.error('中止：designImageData 为空（需先出图）');
      return;
    }
    const { rip } = ext.config;
    const settings = told ?? (await this.requireModeData());
    await this.copyIccToPreview(printerProfileName(chooseProfile(withDefaults(settings))));
    const calibration = rip.wantsFullPath ? this.staged(PrintFile.CALIBRATION) : PrintFile.CALIBRATION;
    const halftone = ext.storage.get('halfToningType', '') || DEFAULT_HALFTONE;
    await readNozzleSetting(ext);
    const params = printerPrnParam(settings, designImageData, this.hostOf(calibration), rip, halftone);
    const path = this.staged(PrintFile.PARAMS);
    try {
      await this.files.writeJSON(path, params);
      logger.log('写入成功', path, params);
    } catch (error) {
      logger.error('写入失败', error);
      throw error;
    }
  }

  protected hostOf(calibrationPath: string): PrintHost {
    const { clientId, deviceInfo, storage } = this.ext;
    return {
      clientId,
      isNozzleCompensate: deviceInfo.isNozzleCompensate ?? false,
      isNozzleClosed: Boolean(storage.get('isNozzleClosed', '')),
      calibrationFilePath: calibrationPath.replace(FULL_PATH_HOST, ''),
    };
  }

  /**
   * The printer uses any profile that it finds, so those of the job before are removed first. Without the right profile the
   * print would come out in wrong colours.
   */
  async copyIccToPreview(profile?: string): Promise<void> {
    const { ext, files } = this;
    const logger = this.logger('ICC');
    for (const path of await this.listStaged()) {
      if (!path.toLowerCase().endsWith('.icm')) continue;
      logger.log('清理旧 icm', path);
      await files.removeSync(path).catch((error) => logger.warn('清理旧 icm 失败(忽略)', error));
    }
    for (const name of [BASE_PROFILE, profile]) {
      if (!name) continue;
      // The name comes from the project file, so it can't be trusted.
      if (!isSafePathPart(name)) {
        logger.warn('ICC 名称无效，跳过', name);
        continue;
      }
      const source = `${ext.ripIccPath}/${name}`;
      if (await files.exists(source)) await copyFile(ext, source, this.staged(name));
      else logger.warn('ICC 源不存在(原生未同步?)，跳过', source);
    }
  }

  async writePrinterCaliForRip(folder = this.ext.ripPreviewPath): Promise<void> {
    const { ext } = this;
    await writePrinterCalibration({
      ext,
      logger: this.logger('printerCali'),
      async read() {
        const configs = await ext.getDeviceConfig({ kv: 'printerCali' });
        if (!configs) throw new Error('the printer does not tell its calibration');
        return configs.printerCali;
      },
      target: `${folder}/${PrintFile.CALIBRATION}`,
      cache: `${ext.calibration.calibCommonPath}/${PrintFile.CALIBRATION}`,
      fallback: defaultFilmPrinterCali,
    });
  }

  /** Works out how long the print takes, and how much ink it uses. */
  async generateWorkDesForRip(): Promise<void> {
    const { ext } = this;
    const logger = this.logger('workDes');
    const { describeWork } = ext.config.rip;
    const kit = printKitOf(ext);
    if (!kit[describeWork]) {
      logger.error(`中止：zqm.${describeWork} 不存在`);
      return;
    }
    const outputPath = this.staged(PrintFile.WORK);
    const work = { inputPath: ext.ripPreviewPath, outputPath, prnConfigName: PrintFile.PARAMS };
    logger.log('开始生成 workDes', work, await this.listStaged());
    try {
      const describe = () => withTimeout(kit[describeWork]!({ ...work, inProcess: true }), ESTIMATE_MS);
      const answer = await noteKitWork({}, describe);
      logger.log(`${describeWork} 返回=`, answer);
    } catch (error) {
      logger.error(`${describeWork}(inProcess) 调用异常`, error);
      return;
    }
    try {
      const { projectInfo } = await this.files.read2JSON<{ projectInfo?: object }>(outputPath);
      logger.log('workDes.projectInfo=', projectInfo);
    } catch (error) {
      logger.error('workDes 读回失败（文件未产出？）', error);
    }
  }

  /**
   * Answers the path of the archive, or null. The calibration is renewed, as it may have changed since the print was
   * prepared.
   */
  async packageRipInput(sourceDir = this.folder.prepared): Promise<string | null> {
    const logger = this.logger('打包');
    const native = nativeProcessing();
    if (!native.packageRipInputZip) {
      logger.error('中止：kwsProcessingService.packageRipInputZip 不存在(原生桥未接入)');
      return null;
    }
    const { folder } = this;
    const isNew = sourceDir === folder.prepared;
    if ((isNew && folder.isOutdated) || !(await folder.isStillThere(sourceDir))) {
      logger.error('中止：prn_param.json 或图片不存在（需先出图）');
      return null;
    }
    logger.log('开始打包 output.zip(无taskid)', { sourceDir });
    try {
      await this.writePrinterCaliForRip(sourceDir);
      await renewNozzleSetting(this.ext, `${sourceDir}/${PrintFile.PARAMS}`);
      return this.parseNativeZipResult(await native.packageRipInputZip({ sourceDir }), '打包');
    } catch (error) {
      logger.error('packageRipInputZip 调用异常', error);
      return null;
    }
  }

  /** Gives the task copies of the files that it was made of. Its preview is shown from them. */
  async migrateRipTask(taskId: string, sourceDir = this.folder.prepared): Promise<string | null> {
    const logger = this.logger('打包');
    const native = nativeProcessing();
    if (!native.migrateRipTaskFiles) {
      logger.error('中止：kwsProcessingService.migrateRipTaskFiles 不存在(原生桥未接入)');
      return null;
    }
    const request = { taskId, sourceDir };
    logger.log('迁移 output.zip → task 目录', request);
    try {
      return this.parseNativeZipResult(await native.migrateRipTaskFiles(request), '打包');
    } catch (error) {
      logger.error('migrateRipTaskFiles 调用异常', error);
      return null;
    }
  }

  parseNativeZipResult(answer: unknown, step: string): string | null {
    return readZipPath(answer, this.logger(step));
  }
}
