import { formatTime } from '@/common/local-time';
import type { JobDataParser } from '@/gcode/job/data-parser';
import type { BackdropImage } from '../../contract/app-context';
import type { ExtDefinition, WorkArea } from '../../contract/definition';
import type { DeviceInfo } from '../../contract/device-info';
import { hostPage } from '../../contract/host-page';
import type { ProcessMode } from '../../contract/processing';
import type { ProjectCanvas, ProjectDataSource } from '../../contract/project-data';
import { createImageExporter, jobExportOptions } from './canvas-export';
import { ExtContextBase } from './ext-context-base';

/** The project that the extension works on: its canvas, its mode and the programs made from it. */
export abstract class ExtProjectBase extends ExtContextBase {
  /** Set when the device part of the extension is ready. */
  abstract deviceInfo: DeviceInfo;
  /** Set by the host when the extension becomes current. */
  dataSource?: ProjectDataSource | null = null;
  /** Belongs to the current job. */
  dataParser?: JobDataParser;

  /** Where the rotary attachment begins in the current job. Replaces the start of the model's work area. */
  jobStart?: Pick<WorkArea, 'startX' | 'startY'> & { mode?: ProcessMode };

  /** Options that a model adds to the canvas export. */
  getCanvasDataConfig(_mode?: ProcessMode): object {
    return {};
  }

  get canvas(): ProjectCanvas | undefined {
    return this.dataSource?.canvasManager.canvas;
  }

  /** The canvas that jobs are taken from. */
  getCanvas(): ProjectCanvas | undefined {
    const custom = hostPage.__PAD_CUSTOM_BUILD__ && this.dataSource?.customToolManager?.canvas;
    return custom || this.canvas;
  }

  get canvasPlugin(): NonNullable<ExtDefinition['canvasPluginMap']> {
    return this.config.canvasPluginMap ?? {};
  }

  get processingMode(): ProcessMode | undefined {
    return this.dataSource?.currentDeviceData.mode;
  }

  /** The roller is the rotary attachment that needs no settings. */
  get isRoller(): boolean {
    const { dataSource } = this;
    const type = dataSource?.data[dataSource.canvasId]?.data.rotaryAttachmentType;
    return (type ?? 'roller') === 'roller';
  }

  get hasRotaryAttachmentCatch(): boolean {
    return Boolean(this.config.hasRotaryAttachmentCatch);
  }

  /** A suffix of the model for the keys of its work areas. */
  get processingAreaKey(): string {
    return '';
  }

  getCurrentArea(mode?: ProcessMode): { base: WorkArea; current: WorkArea } {
    const area = this.getProcessingAreaByKey(`${mode}${this.processingAreaKey}`);
    const { mode: jobMode, ...start } = this.jobStart ?? {};
    return { base: this.baseProcessingArea, current: jobMode === mode ? { ...area, ...start } : area };
  }

  async getCanvasData(): Promise<Record<string, unknown>[]> {
    return this.canvas!.getCanvasData({
      ...jobExportOptions,
      dataImageExport: createImageExporter(this),
      ...this.getCanvasDataConfig(this.processingMode),
    });
  }

  updateCanvasBackImg(image: BackdropImage, forceShow = false, instanceId?: string): void {
    this.appContext.updateBackImg(image, forceShow, instanceId);
  }

  /** The editor calls these for every extension. Models may override them. */
  onElementsAdded(): void {}
  onElementsRemoved(): void {}

  // Programs.

  async exportGcode(program: string): Promise<void> {
    const name = `${this.id}-${formatTime(new Date(), 'YYYY-MM-DD HH-mm-ss')}.gc`;
    const { head, tail } = this.dataParser?.source ?? {};
    await this.fileHelper.shareGCode(program, name, head, tail);
  }

  uploadGCodeByNative({
    url = '',
    path = '',
    options = {},
  }: {
    url?: string;
    path?: string;
    options?: object;
  }) {
    return this.deviceContext.uploadGcode({ url, path, ...options });
  }

  /** Sends the program to the page that shows it. */
  afterCalculateGcode({ code }: { code: unknown }): void {
    const { maxDensity, boundingRect } = this.dataParser!;
    const data = { gcode: code, config: { maxDensity, boundingRect }, extId: this.id };
    window.postMessage({ type: 'gcode', data });
  }
}
