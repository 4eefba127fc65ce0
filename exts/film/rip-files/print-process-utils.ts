import { writePicture } from '@/canvas/displays/bitmap/image-conversion';
import { releaseCanvas } from '@/canvas/displays/bitmap/plain-canvas';
import type { PrintImageOptions, PrintImageResult } from '@/canvas/io/print/print-image';
import { isSameData } from '@/common/plain-data';
import { askTwice, withTimeout } from '@/common/timing';
import { hasWholeJson, replaceWhole } from '@/common/whole-file';
import type { DeviceFormValues, ProjectCanvas } from '@/ext-framework/contract/project-data';
import { copyFile, writeAnew } from '../../printer-core/folders';
import { printKitOf } from '../../printer-core/phone';
import { canvasPrintOptions, marginsOf, TRIM_MAX_SPACE } from '../../printer-core/print-image';
import { stripWidths } from '../../printer-core/side-strips';
import { BASE_PROFILE, chooseProfile } from './colour-profiles';
import { PrintFile, UNNAMED_PROJECT } from './file-names';
import { noteKitWork } from './kit-works';
import { readNozzleSetting } from './nozzle-setting';
import { claimPageFolder } from './page-folder';
import type { DeviceModeData } from './print-settings';
import { ESTIMATE_MS, PrinterInput } from './printer-input';
import { phonePrnParam } from './prn-param';

/** Methods of the host's canvas that the contract for extensions doesn't name. */
interface PrintCanvas extends ProjectCanvas {
  finishCurMode(): void;
  exportCanvasJSON(): { id: string }[];
  exportPrintImg(options: PrintImageOptions): Promise<PrintImageResult>;
}

export interface PrintPictures extends PrintImageResult {
  knife: unknown[];
  /** Includes the colour strips. */
  previewCsData: PrintImageResult;
  drawnWith: DeviceFormValues;
}

export interface WorkDescription {
  projectInfo: {
    /** In seconds. */
    estimateTime?: number;
    inkVolume?: unknown;
    /** The size of one pass, in bytes. */
    pdFileSize?: number;
    /** The number of passes. */
    totalPdFileNum?: number;
    pictureW?: number;
    pictureH?: number;
  };
  [field: string]: unknown;
}

/** The settings that the pages show before a print. */
const shownSettings = [
  'xPrecision',
  'yPrecision',
  'knifeType',
  'frameNum',
  'passNum',
  'feathering',
  'dpiAndPassNum',
  'whiteInkLayer',
  'direction',
] as const;

const toTwoDecimals = (length: number) => Math.round(length * 100) / 100;

export const isKitSuccess = (answer: unknown) =>
  Boolean(answer) && !(answer as { code?: number } | undefined)?.code;

/** Frees the canvas from which the picture was made. */
function releaseShot({ canvas, shotRes }: PrintImageResult): void {
  if (shotRes.canvas !== canvas) releaseCanvas(shotRes.canvas);
}

/** Frees the memory of pictures that are written, or no longer wanted. */
export function releasePictures({ canvas, binaryCanvas, previewCsData }: PrintPictures): void {
  for (const picture of [canvas, binaryCanvas, previewCsData.canvas]) if (picture) releaseCanvas(picture);
}

/** Makes the files of a job, both for the printer's own raster image processor and for the phone's. */
export class PrintProcessUtils extends PrinterInput {
  private prnRuns = 0;
  private drawnWith?: DeviceFormValues;

  // The pictures that the page's canvas has drawn last.
  previewImagePath = '';
  previewThumbImagePath = '';
  previewColorStripPath = '';
  whiteLayerImagePath = '';

  /** The phone is making print data, so no task's folder may be removed now. */
  get isGeneratePrnSyncRunning(): boolean {
    return this.prnRuns > 0;
  }

  /** The settings with which the pictures were drawn. Without pictures, those that the user has chosen. */
  get settings(): DeviceModeData {
    return (this.drawnWith ?? this.ext.getDeviceFormValuesResolved()) as DeviceModeData;
  }

  /** The user has changed the settings since the pictures were drawn. */
  get isOutdated(): boolean {
    const { drawnWith, ext } = this;
    return Boolean(drawnWith) && !isSameData(drawnWith, { ...ext.getDeviceFormValuesResolved() });
  }

  private get modeSettings(): DeviceModeData {
    return (this.ext.dataSource?.currentDeviceModeData ?? {}) as DeviceModeData;
  }

  private common(name: string): string {
    return `${this.ext.commonPath}/${name}`;
  }

  getIccName(): string {
    return chooseProfile(this.settings);
  }

  getStripWidth(position?: string): { leftStripWidth: number; rightStripWidth: number } {
    const [leftStripWidth, rightStripWidth] = stripWidths(position);
    return { leftStripWidth, rightStripWidth };
  }

  getJumpWhiteData() {
    const { jumpWhite } = this.ext.getDeviceFormValuesResolved() as DeviceModeData;
    return { jumpWhite, maxSpace: TRIM_MAX_SPACE };
  }

  get getCustomAreaData() {
    const settings = this.modeSettings;
    const { frameWidth: width, frameHeight: height, stripPosition } = settings;
    return {
      width,
      height,
      scaleMode: 'width',
      ...this.getStripWidth(stripPosition),
      viewportWorldPadding: marginsOf(settings),
    };
  }

  // Pictures from the page's canvas.

  /** Draws the whole canvas, whatever is selected. */
  async checkElementInFrame(_options?: {
    ids?: string[];
    useAutoPosition?: boolean;
  }): Promise<PrintPictures> {
    const { ext } = this;
    const canvas = ext.getCanvas() as PrintCanvas;
    // An element that is still being drawn has no id before this.
    canvas.finishCurMode();
    const ids = canvas.exportCanvasJSON().map(({ id }) => id);
    const settings = this.modeSettings;
    const drawnWith = { ...ext.getDeviceFormValuesResolved() };
    const { print, preview } = canvasPrintOptions(settings, ids);
    const draw = async (name: string, options: PrintImageOptions) => {
      ext.log(`${name} start`);
      try {
        const pictures = await canvas.exportPrintImg(options);
        ext.log(`${name} end`);
        return pictures;
      } catch (error) {
        ext.logError(`${name} error`, error);
        throw error;
      }
    };
    const pictures = await draw('exportPrintImg', print);
    releaseShot(pictures);
    // One picture after another: all of them together take more memory than a phone has for canvases.
    const previewCsData = await draw('exportPrintImg preview', { ...preview, binaryImg: { enabled: false } });
    releaseShot(previewCsData);
    ext.updateReactiveData('trapFocus', false);
    return { ...pictures, knife: [], previewCsData, drawnWith };
  }

  async getPrintSourceImage(pictures: PrintPictures): Promise<boolean> {
    claimPageFolder(this.ext.commonPath, this);
    this.drawnWith = pictures.drawnWith;
    this.initPrintInfo();
    await this.requestPreviewImage(pictures);
    const { width, height, x, y, binaryCanvas } = pictures;
    this.designImageData = {
      imgName: PrintFile.IMAGE,
      thumbImgName: PrintFile.THUMB,
      imgNameList: [PrintFile.IMAGE],
      whiteLayerImgName: binaryCanvas ? PrintFile.WHITE_LAYER : '',
      canvasWidth: toTwoDecimals(width),
      canvasHeight: toTwoDecimals(height),
      x,
      y,
      knife: [],
    };
    await this.updatePrintInfo();
    return true;
  }

  forgetPictures(): void {
    this.previewColorStripPath = '';
    this.previewImagePath = '';
    this.whiteLayerImagePath = '';
    this.previewThumbImagePath = '';
    this.drawnWith = undefined;
  }

  async requestPreviewImage({ canvas, binaryCanvas, previewCsData }: PrintPictures): Promise<void> {
    const write = async (name: string, picture: HTMLCanvasElement) => {
      const path = this.common(name);
      await this.genPictureByCanvas({ canvas: picture }, path);
      return path;
    };
    this.previewColorStripPath = await write(PrintFile.COLOR_STRIP, previewCsData.canvas);
    this.previewImagePath = await write(PrintFile.IMAGE, canvas);
    if (binaryCanvas) this.whiteLayerImagePath = await write(PrintFile.WHITE_LAYER, binaryCanvas);
    this.previewThumbImagePath = await write(PrintFile.THUMB, previewCsData.canvas);
  }

  async genPictureByCanvas(
    { canvas, ...form }: { canvas: HTMLCanvasElement; type?: string; quality?: number },
    path: string,
  ): Promise<void> {
    const picture = await writePicture(canvas, form);
    await writeAnew(this.ext, path, () => this.files.write(path, picture));
  }

  initPrintInfo(): void {
    const { settings } = this;
    const shown = Object.fromEntries(shownSettings.map((name) => [name, settings[name]]));
    const printArea = { width: 0, height: 0 };
    const info = { ...shown, printArea, estimateTime: 0, pdFileSize: 0, totalPdFileNum: 0 };
    this.ext.updateReactiveData('printInfo', info);
  }

  async updatePrintInfo(): Promise<void> {
    const { ext, designImageData } = this;
    const { estimateTime, pdFileSize, totalPdFileNum } = (await this.getWorkDescData('RIP')).projectInfo;
    const { canvasWidth: width = 0, canvasHeight: height = 0 } = designImageData ?? {};
    ext.updateReactiveData('printInfo', {
      ...(ext.reactiveData.printInfo as object),
      estimateTime,
      pdFileSize,
      totalPdFileNum,
      printArea: { width, height },
    });
  }

  // The phone's raster image processor.

  async createPrnParamJson(job: { isPRN: boolean; taskType: string; onlyWorkDes?: boolean }): Promise<void> {
    const { ext, settings, designImageData } = this;
    for (const name of [BASE_PROFILE, this.getIccName()]) await this.bringProfile(name);
    await readNozzleSetting(ext);
    // Another phone may have calibrated the printer.
    await ext.calibration.updateCalibFile();
    const host = this.hostOf(this.calibrationFile);
    const whiteInkVolume = Number(ext.storage.get('customWhiteVolume', 0)) || undefined;
    const params = phonePrnParam(settings, designImageData, host, { ...job, whiteInkVolume });
    const path = this.common(PrintFile.PARAMS);
    await writeAnew(ext, path, () => this.files.writeJSON(path, params));
    ext.log('write prn param json success');
  }

  private get calibrationFile(): string {
    return `${this.ext.calibration.calibCommonPath}/${PrintFile.CALIBRATION}`;
  }

  /** Without the calibration the print comes out uncorrected. Mostly the file is there already. */
  async requireCalibration(): Promise<void> {
    if (await hasWholeJson(this.files, this.calibrationFile)) return;
    await this.writePrinterCaliForRip(this.ext.calibration.calibCommonPath);
  }

  /**
   * iOS moves the app's folder with each update. With the old path, a print that has waited in the queue would come out
   * uncorrected.
   */
  async renewCalibrationPath(paramsPath: string): Promise<void> {
    await this.requireCalibration();
    const { files, calibrationFile } = this;
    const params = await askTwice(() => files.read2JSON<{ calibrationFilePath?: string }>(paramsPath));
    const { calibrationFilePath } = this.hostOf(calibrationFile);
    if (params.calibrationFilePath === calibrationFilePath) return;
    await replaceWhole(files, paramsPath, (path) =>
      files.writeJSON(path, { ...params, calibrationFilePath }),
    );
  }

  /** Copies a colour profile from the app's own files. */
  private async bringProfile(name: string): Promise<void> {
    const { files } = this;
    const target = this.common(name);
    if (!name || (await files.exists(target))) return;
    await copyFile(this.ext, await files.buildResources(`icc/${name}`), target);
  }

  async generatePrnSync(work: {
    inputPath: string;
    prnConfigName: string;
    outputPath: string;
  }): Promise<unknown> {
    this.prnRuns++;
    try {
      const answer = await printKitOf(this.ext).generatePrnSync!(work);
      if (this.prnRuns === 1) this.ext.taskController.processPendingRemoveTasks();
      return answer;
    } finally {
      this.prnRuns--;
    }
  }

  async getWorkDescData(taskType = 'RIP'): Promise<WorkDescription> {
    const { ext } = this;
    if (!ext.isProcessDebug) {
      await this.createPrnParamJson({ isPRN: false, taskType, onlyWorkDes: true });
      const work = {
        inputPath: ext.commonPath,
        prnConfigName: PrintFile.PARAMS,
        outputPath: ext.workDesPath,
      };
      await writeAnew(ext, ext.workDesPath, async () => {
        const answer = await noteKitWork({}, () => withTimeout(this.generatePrnSync(work), ESTIMATE_MS));
        if (!isKitSuccess(answer))
          throw new Error('The phone has not worked out the print.', { cause: answer });
      });
    }
    return this.files.read2JSON(ext.workDesPath);
  }

  async createWorkDesc(taskType?: string): Promise<void> {
    const { ext, settings } = this;
    const work = await this.getWorkDescData(taskType);
    const name = ext.appContext.projectName || UNNAMED_PROJECT;
    const described = { ...work, knifeType: settings.knifeType, name };
    await writeAnew(ext, ext.workDesPath, () => this.files.writeJSON(ext.workDesPath, described));
  }

  async genPrxFile(outputPath: string): Promise<void> {
    const { ext } = this;
    const paths = [this.common(PrintFile.THUMB), ext.workDesPath, this.common(PrintFile.HEAD)];
    ext.log('savePrxData：', outputPath, paths);
    await this.createWorkDesc('RIP');
    // The file service doesn't report failures by itself, and an older archive may lie there.
    if (!(await this.files.zipFiles(paths, outputPath, true)))
      throw new Error('The print could not be packed.');
  }
}
