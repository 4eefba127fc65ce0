import { ProcessController } from '@/ext-framework/processing/controller/process-controller';
import type { FilmPrinter } from '../film-printer';
import type { ExportRequest } from '../rip-files/printer-input';
import type { FilmTaskRecord } from '../task-list/film-task';

/** The controller of a print page: makes a task of the design, and then follows it. */
export class FilmPrinterProcessing extends ProcessController {
  constructor(private readonly printer: FilmPrinter) {
    super(printer);
  }

  get taskDetail(): FilmTaskRecord | undefined {
    return this.printer.reactiveData.processingTaskDetail as FilmTaskRecord | undefined;
  }

  /** Prepares the files for the printer's own raster image processor. Without pictures nothing may be printed. */
  override async parseData(request: ExportRequest & { isWalkBorder: boolean }): Promise<void> {
    const { printer } = this;
    const { id, isKwsService, vyxFilePath, processUtils } = printer;
    const entry = ['isKwsService=', isKwsService, 'vyxFilePath=', vyxFilePath, 'payload='];
    printer.log(`[${id}-parseData调试] 入口`, ...entry, JSON.stringify(request));
    if (!isKwsService) return super.parseData(request);
    if (!(await processUtils.exportPrintImgForRip(request))) throw new Error('There is no picture to print.');
  }

  async startPrint(hasPreWork = true): Promise<FilmTaskRecord | false | undefined> {
    const { printer } = this;
    if (!printer.isDeviceAvailable({ action: 'print' }) || (await printer.checkDeviceIsBusy())) return false;
    if (hasPreWork) printer.log('==> 打印前工作,检查元素以及生成预览图、彩条图、白墨图');
    const task = await printer.processor.newPrint.print(hasPreWork, () => {
      this.triggerMonitoring = true;
      return true;
    });
    if (task) this.taskId = task.id;
    return task;
  }

  /** Undefined while no print is known. */
  override async estimatedTime(): Promise<number | undefined> {
    return (await this.printer.processManager.getEstimatedTime()) || undefined;
  }

  /**
   * If the printer doesn't give up the print, it stays on the page. The cancel may take longer than for lasers, as it first
   * has to be found out which print is meant.
   */
  override async cancelProcess(): Promise<void> {
    await this.printer.processManager.cancel();
    if (this.currentStatus.value === 'CANCEL_PROCESS') return;
    this.logger.log('resetProcessStatus');
    this.handleDeviceEvents('CANCEL_PROCESS');
  }
}
