import { makeAsSaved } from '@/common/as-saved';
import type { PlainRecord } from '@/common/records';
import type { ProcessMode } from '@/ext-framework/contract/processing';
import type { CalculatedJob, ParseRequest } from '@/ext-framework/processing/controller/job-preparation';
import { ProcessController } from '@/ext-framework/processing/controller/process-controller';
import { type CheckedPrinter, prePrintingCheck } from '../checks/pre-printing-check';
import { requireSettings } from '../device/readings';
import { readResolution } from '../model/slice-heights';
import type { PrintingPrinter } from '../queue/printing-parts';
import type { CreatedTask, UvTask } from '../queue/uv-task';
import { areSamePlaces, storedPlaces } from './design-places';
import type { DesignChoice } from './element-context';
import type { UvElementRecord } from './element-record';
import { runExclusive, runPreview, type Turn } from './exclusive-runs';
import type { FilmElement } from './film-checks';
import { createParseDataError } from './parse-data-error';
import { type MeasuredPrinter, type Outcome, PreparedJob } from './prepared-job';
import { isFilmMode, numberOr, roundMm, type UvPrintSettings } from './print-settings';
import type { PrnParam } from './prn-param';
import { type CheckFailReason, chooseDesign, type DesignRequest } from './readiness';
import { getUVParam } from './uv-elements';
import type { WorkDescription } from './work-description';

export type PreparingPrinter = PrintingPrinter & MeasuredPrinter & CheckedPrinter;

type DesignParse = ParseRequest & {
  displayIds?: string[];
  appendTempDisplays?: string[];
  /** The signal of the order that the design is prepared for. */
  signal?: AbortSignal;
};

const TAG = '[PV220][processing-flow]';
/** The largest picture in the 3D preview, in pixels. */
const PREVIEW_AREA = 2048 * 2048;
const ATTEMPTS = 3;

/** Turns the open design into a task of the printer. */
export class Processing extends ProcessController {
  /** The type of the last start. */
  printingType = 'RIP_DEVICE';
  /** The parameters belong to a job that was interrupted by a power loss, so a start leaves them as they are. */
  resumePrnParamReady = false;
  lastCheckFailReason: CheckFailReason | null = null;
  private design: DesignChoice = { exportIds: [], appendTempDisplays: [], displays: new Map() };
  /** Where the project had its displays when the design was chosen. */
  private places = storedPlaces(new Map());
  /** The signal of the order that the design is being prepared for. */
  private ordered?: AbortSignal;
  private readonly job: PreparedJob;
  private readonly flow;

  constructor(private readonly printer: PreparingPrinter) {
    super(printer);
    this.flow = printer.createLogger(TAG);
    this.job = new PreparedJob(printer);
  }

  private get settings(): UvPrintSettings {
    return this.printer.currentModeData;
  }

  /** A print onto film or a garment. */
  get isDTG(): boolean {
    return isFilmMode(this.settings.mode);
  }

  get uvElements(): UvElementRecord[] {
    return this.job.uvElements;
  }
  set uvElements(elements: UvElementRecord[]) {
    this.job.uvElements = elements;
  }
  get dtfElements(): FilmElement[] {
    return this.job.dtfElements;
  }
  set dtfElements(elements: FilmElement[]) {
    this.job.dtfElements = elements;
  }
  get prnParamJson(): PrnParam | null {
    return this.job.prnParamJson;
  }

  /** Runs everything that writes into the folder of the prepared job, one after another. */
  runExclusive<T>(turn: Turn, task: () => Promise<T>): Promise<T> {
    return runExclusive(turn, task, this.flow);
  }

  /** The same for a preview, which makes room for a print. */
  runPreview<T>(task: () => Promise<T>, run: AbortController): Promise<T> {
    return runPreview(task, { run, logger: this.flow });
  }

  // The estimate.

  override async parseData({ displayIds: ids, appendTempDisplays, signal }: DesignParse): Promise<void> {
    const log = (step: string) =>
      this.flow.log('[PV220 estimate debug]', `parseData.${step}`, this.printer.reactiveData.printInfo);
    await this.runExclusive('estimate', async () => {
      log('start');
      try {
        this.ordered = signal;
        await this.estimateAsSaved({ appendTempDisplays, ids });
        signal?.throwIfAborted();
      } catch (error) {
        // Neither this design must be printed now, nor the one before it in its place.
        this.job.discard();
        throw error;
      } finally {
        this.ordered = undefined;
      }
      log('done');
    });
  }

  /**
   * The phone may save the project late, for example after a change of its frame. Then a part of the design would be printed
   * at its old place, so it is drawn again.
   */
  private async estimateAsSaved(request: DesignRequest): Promise<void> {
    for (let attempt = 1; attempt <= ATTEMPTS; attempt++) {
      const { ordered, printer } = this;
      ordered?.throwIfAborted();
      const make = () => this.estimate(request);
      await makeAsSaved(printer.fileHelper, printer.vyxFilePath, { make, ordered });
      const saved = await this.printer.canvasHelper.getCanvasDataMap(request.ids).catch(() => undefined);
      if (saved && areSamePlaces(this.places, storedPlaces(saved))) return;
      this.flow.warn('the project was saved while it was drawn', { attempt });
    }
    throw createParseDataError('PROCESS_PARAMS_NOT_READY');
  }

  private async estimate(request: DesignRequest): Promise<void> {
    if (!(await this.previewElementCheck(request))) {
      const isLate = this.lastCheckFailReason === 'paramsNotReady';
      throw createParseDataError(isLate ? 'PROCESS_PARAMS_NOT_READY' : 'NO_PROCESSABLE_ELEMENT');
    }
    if (!(await this.calculateGCode())) throw createParseDataError('CALCULATE_GCODE_FAILED');
  }

  /** Answers whether there is something to prepare. If not, `lastCheckFailReason` tells why. */
  async previewElementCheck(request: DesignRequest = {}): Promise<boolean> {
    this.lastCheckFailReason = null;
    const chosen = await chooseDesign(this.printer, request);
    if (chosen.reason) this.lastCheckFailReason = chosen.reason;
    else {
      this.design = chosen.design;
      this.places = storedPlaces(chosen.canvas);
    }
    return !chosen.reason;
  }

  override async calculateGCode(): Promise<CalculatedJob | undefined> {
    const { printer } = this;
    const { previewPath } = printer;
    this.updatePrintInfo();
    await this.job.createdPrintSourceImage(previewPath, this.design);
    const { code, msg } = await this.preparationBeforeGen('RIP_PROCESSING', previewPath, true);
    // The phone may take minutes for the estimate, while the next design waits.
    this.ordered?.throwIfAborted();
    if (code < 0) {
      this.flow.error('preparationBeforeGen', msg);
      const key = 'device.pv220.image_handle_error';
      printer.showMessage({ key, contentI18nKey: key, type: 'error' });
      return undefined;
    }
    await this.updateEstimatedTime();
    const processingMode = (this.settings.mode ?? 'UV_PRINT') as ProcessMode;
    return { code: '', preViewPath: previewPath, processingMode };
  }

  async preparationBeforeGen(
    taskType = 'RIP',
    folder = this.printer.previewPath,
    onlyWorkDes = false,
  ): Promise<Outcome & { result?: PrnParam }> {
    this.flow.log('ICC 已由原生 prepareRipSourceZip 处理，web 不再拷盘');
    const drawn = await this.job.drawElements(folder, this.design, this.ordered);
    if (drawn.code < 0) return drawn;
    const result = await this.job.createPrnParamJson(folder, { taskType, onlyWorkDes });
    return { code: 0, msg: 'success', result };
  }

  /** What the app shows of the print until its estimate is ready. */
  updatePrintInfo(): void {
    const { settings } = this;
    const { passNum = 0, feathering, dpiAndPassNum, whiteInkLayer = '', direction, inkMode = '' } = settings;
    const [x, y] = readResolution(dpiAndPassNum ?? '', 0);
    const { xPrecision = x, yPrecision = y, frameNum = 1 } = settings;
    const missing = ['xPrecision', 'yPrecision', 'frameNum', 'passNum', 'inkMode'].filter(
      (name) => settings[name as keyof UvPrintSettings] === undefined,
    );
    if (missing.length) this.flow.log('updatePrintInfo.fallback', missing);
    this.printer.updateReactiveData('printInfo', {
      ...{ printArea: 0, xPrecision, yPrecision, inkMode, frameNum, passNum, feathering },
      ...{ dpiAndPassNum, whiteInkLayer, direction, estimateTime: 0 },
      ...{ totalPdFileNum: 0, totalPdFileSize: 0, sizeList: '[]' },
      processingMode: settings.mode ?? '',
    });
  }

  async updateEstimatedTime(ordered = this.ordered): Promise<void> {
    const { printer } = this;
    const work = await this.getWorkDescData(printer.previewPath, ordered);
    const printArea = this.isDTG ? this.filmArea : this.elementArea;
    const printInfo = {
      ...(printer.reactiveData.printInfo as PlainRecord),
      ...work,
      sizeList: '[]',
      printArea,
    };
    printer.updateReactiveData([
      ['printInfo', printInfo],
      ['processing.estimatedTime', work.estimateTime ?? 0],
    ]);
  }

  /** In square millimetres, as below. */
  private get filmArea(): number {
    const { canvasWidth, canvasHeight } = this.printer.designImageData;
    return roundMm(numberOr(canvasWidth, 0) * numberOr(canvasHeight, 0));
  }
  private get elementArea(): number {
    const areas = this.uvElements.map(({ printPos }) => printPos.width * printPos.height);
    return roundMm(areas.reduce((sum, area) => sum + area, 0) * (this.settings.frameNum ?? 1));
  }

  getWorkDescData(folder = this.printer.previewPath, ordered?: AbortSignal): Promise<WorkDescription> {
    return this.job.getWorkDescData(folder, ordered);
  }

  getSlicePicture(folder: string, ordered?: AbortSignal): Promise<Outcome> {
    return this.job.getSlicePicture(folder, ordered);
  }

  resolveIccName(): Promise<string> {
    return this.job.resolveIccName();
  }

  // The print.

  /** Answers the new task, or fails with the check that refuses the print. */
  startPrintingCheck(type = 'RIP_DEVICE'): Promise<CreatedTask> {
    return prePrintingCheck(
      this.printer,
      (taskType: string) => {
        this.printingType = taskType;
        this.flow.log('startPrintingCheck', taskType);
        return this.createPrintingTask(taskType);
      },
      type,
    );
  }

  async createPrintingTask(
    type = this.printingType,
    folder = this.printer.previewPath,
  ): Promise<CreatedTask> {
    const { printer, flow } = this;
    this.printingType = type;
    flow.log('createPrintingTask', type);
    try {
      if (this.resumePrnParamReady) {
        flow.log('step:skipPrnParamJson(resume)');
        if (await this.job.isForOtherHeight(folder)) {
          throw { key: 'height', message: 'device.pv220.other_height_after_power_loss' };
        }
      } else {
        // After a failed preparation the printer would be sent an empty job.
        if (!this.job.isReady || !(await this.job.isStillThere(folder))) {
          throw { key: 'prepared', message: 'device.pv220.image_handle_error' };
        }
        await requireSettings(printer, { anew: true }).catch((error) => {
          flow.error('requireSettings', error);
          throw { key: 'settings', message: 'device.pv220.preprinting_error' };
        });
        await this.job.createPrnParamJson(folder, { taskType: type });
        // The lid may have been opened since the checks, so that the height no longer counts.
        if (!printer.deviceControl.getLiftHeightData()) {
          throw { key: 'height', message: 'device.pv220.height_measurement_failed' };
        }
      }
      return await printer.taskQueue.createTask(type);
    } catch (error) {
      flow.error('createPrintingTask', error);
      throw error;
    } finally {
      printer.updateReactiveData([
        ['processLoading', false],
        ['exportPrnLoading', ''],
      ]);
    }
  }

  taskPreCheck(taskId: string): Promise<UvTask | undefined> {
    return this.printer.processManager.tasks.taskPreCheck(taskId);
  }
  pauseProcessing(taskId?: string): Promise<unknown> {
    return this.printer.pauseProcessing(taskId);
  }
  continueProcess(taskId?: string): Promise<unknown> {
    return this.printer.continueProcess(taskId);
  }
  cancelProcessing(taskId?: string): Promise<unknown> {
    return this.printer.cancelProcessing(taskId);
  }

  // The same under the names that all machines share. These are only for this app's own print.

  override async estimatedTime(): Promise<number | undefined> {
    return (await this.printer.processManager.getEstimatedTime()) || undefined;
  }
  override async pauseProcess(): Promise<void> {
    await this.printer.processManager.pauseProcessing();
  }
  override async restartProcess(): Promise<void> {
    await this.printer.processManager.continueProcess();
  }
  override async cancelProcess(): Promise<void> {
    await this.printer.processManager.cancelProcessing();
  }
  /** Only the upload is cancelled: the print before it goes on. */
  override async cancelUploadGCode(): Promise<void> {
    await this.printer.processManager.cancelUpload();
  }

  // The 3D preview.

  /** Draws the elements for the preview, and leaves the prepared job alone. To be called within an exclusive run. */
  async preparationBefore3DPreview(
    folder = this.printer.nextPreview3dSlotPath(),
    { ids, signal }: { ids?: string[]; signal?: AbortSignal } = {},
  ): Promise<{ code: 0; data: UvElementRecord[] } | { code: -1; msg: string }> {
    await this.job.clearPreviewDir(folder, 'preview-3d');
    const chosen = await chooseDesign(this.printer, { ids });
    if (chosen.reason) {
      this.flow.warn('画布无可加工元素，或元素级加工参数尚未就绪', chosen.reason);
      return { code: 0, data: [] };
    }
    const drawn = await getUVParam(this.printer, chosen.design, folder, {
      shotMaxArea: PREVIEW_AREA,
      trimImg: false,
      signal,
    });
    return drawn.code < 0
      ? { code: -1, msg: drawn.msg || 'getUVParam failed' }
      : { code: 0, data: drawn.data ?? [] };
  }
}
