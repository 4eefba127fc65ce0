import type { Logger } from '@/common/log';
import { Bounds, boxOfRect, canvasBox } from '@/gcode/job/bounds';
import type { JobDataParser } from '@/gcode/job/data-parser';
import { GcodeFileLayout } from '@/gcode/job/file-layout';
import type { GcodeReply, GcodeRequest } from '@/gcode/job/platform';
import type { SetupResult } from '@/gcode/job/setup';
import { rectPathData } from '@/gcode/job/svg';
import type { ProcessElement, WalkBorderParams } from '@/gcode/job/types';
import type { ProcessTaskFiles, TaskManager } from '../../contract/task-manager';
import type { GcodeOptions } from './gcode-builder';
import type { JobExt, LayerEntry } from './job-ext';
import { copyFilesIfPresent } from './task-files';
import { type EstimateOptions, estimateProgram } from './time-estimate';

const layerFile = (id: string | undefined, suffix: string) => `layerSegment-${id}-${suffix}`;
const gcodeFile = ({ id }: LayerEntry) => layerFile(id, 'gcode.txt');

/** Runs a screen-print job layer by layer: every layer has a manifest and a program of its own. */
export class SegmentedProcess {
  /** The elements of each layer of the last job that was built, in the order of processing. */
  layerOrder: ProcessElement[][] = [];
  private readonly logger: Logger;

  constructor(private readonly ext: JobExt) {
    this.logger = ext.createLogger('[segmentedProcess]');
  }

  get taskManager(): TaskManager {
    return this.ext.taskManager;
  }

  get isScreenPrint(): boolean {
    const { dataSource } = this.ext;
    if (dataSource?.currentDeviceData.mode !== 'SCREEN_PRINT') return false;
    const { isProcessByLayer, segmentedProcessing } = dataSource.currentModeData;
    return Boolean(isProcessByLayer && segmentedProcessing);
  }

  /** An exported program contains all layers. */
  isLayered({ isExportGcode }: GcodeOptions = {}): boolean {
    return this.isScreenPrint && !isExportGcode;
  }

  /** Writes the manifest of an ordinary job, or one for each layer. */
  async buildManifest(options?: GcodeOptions): Promise<SetupResult | undefined> {
    if (!this.isLayered(options)) return this.buildSingleManifest();
    await this.buildManifestsByLayer();
    return undefined;
  }

  buildSingleManifest(): Promise<SetupResult> {
    this.ext.gcodeBuilder.generalGcodeNote();
    return this.parser.setup();
  }

  async buildManifestsByLayer(): Promise<void> {
    const { ext, parser } = this;
    const { source } = parser;
    this.layerOrder = groupByLayer(source.elements);
    // A running job keeps the list with which it was started.
    if (!ext.isInProcessing || !ext.extInfo.layerOrder) {
      const layerOrder = this.layerOrder.map(([first]) => layerEntry(first!));
      ext.extInfo = { currentProcessLayer: 0, layerOrder };
    }
    const { head } = source;
    for (const elements of this.layerOrder) {
      source.elements = elements;
      source.updateGcodeHead(head);
      ext.gcodeBuilder.generalGcodeNote();
      await ext.gcodeBuilder.genProcessElements();
      await parser.setup(undefined, layerFile(elements[0]!.id, 'manifest.json'));
    }
  }

  /** Writes the program of every layer. If one fails, its code counts for the whole job. */
  async genProcessGcode(request: GcodeRequest, options?: GcodeOptions): Promise<GcodeReply | undefined> {
    if (!this.isLayered(options)) return undefined;
    const replies: GcodeReply[] = [];
    for (const [first] of this.layerOrder) {
      const reply = await this.parser.generateProgram({
        ...request,
        outputFile: `task/${layerFile(first!.id, 'gcode.txt')}`,
        manifestName: layerFile(first!.id, 'manifest.json'),
      });
      replies.push(reply);
    }
    const failed = replies.find(({ code }) => code !== 0);
    const gcode = replies.filter(({ code }) => code === 0).map((reply) => String(reply.gcode));
    const last = replies.at(-1);
    return last && { ...last, code: failed ? (failed.code ?? -1) : 0, gcode };
  }

  /** The sum of the layers' estimates in seconds, or -1 if there are none. */
  async estimateProcessingTime(options: EstimateOptions): Promise<number> {
    const layers = this.layers;
    const times = await Promise.all(layers.map((layer) => this.estimateLayer(layer, options)));
    for (const [at, time] of times.entries()) layers[at]!.time = time;
    const known = times.filter((time) => time >= 0);
    const total = known.length > 0 ? known.reduce((sum, time) => sum + time, 0) : -1;
    this.ext.taskDeviceInfo = { totalTime: total };
    this.logger.log('totalTime=>', total);
    return total;
  }

  private async estimateLayer(layer: LayerEntry, options: EstimateOptions): Promise<number> {
    const { deviceContext } = this.ext;
    const path = this.taskManager.tempTask.gcodeRootPath + gcodeFile(layer);
    const { isDone, time } = await estimateProgram(deviceContext.zqm, path, options);
    this.logger.log('estimatedTimeResult =>', isDone, time);
    return isDone ? time : -1;
  }

  /** Copies the programs to the task of the next run. */
  async beforeGenTaskId(previousTask: ProcessTaskFiles, newTask: ProcessTaskFiles): Promise<void> {
    const { deviceContext } = this.ext;
    const source = this.isRepeated ? previousTask : this.taskManager.tempTask;
    const names = this.layers.map(gcodeFile);
    await copyFilesIfPresent(deviceContext.fileHelper, names, source.gcodeRootPath, newTask.gcodeRootPath);
  }

  /** Marks the current layer as done when the machine has finished it. */
  updateLayerOrderData(status: string, timeUse: number): void {
    if (!this.isScreenPrint || status !== 'FINISH_PROCESS') return;
    const { currentProcessLayer = 0 } = this.ext.extInfo;
    const layerOrder = this.layers.map((layer, at) =>
      at === currentProcessLayer ? { ...layer, isDone: true, timeUse } : layer,
    );
    this.ext.extInfo = { layerOrder };
  }

  /** Makes all layers pending again. */
  resetLayerOrder(): void {
    if (!this.isScreenPrint) return;
    const layerOrder = this.layers.map(({ id, layer_id, layerTag, time }) => ({
      id,
      layer_id,
      layerTag,
      time,
    }));
    this.ext.extInfo = { currentProcessLayer: 0, layerOrder };
  }

  /** The program of the device's task, or one for each layer. */
  retrieveOriginalGcode(): string | string[] {
    const task = this.deviceTask(this.ext.deviceInfo.snCode);
    if (!this.isScreenPrint) return task.gcodePath;
    return this.layers.map((layer) => task.gcodeRootPath + gcodeFile(layer));
  }

  /** The program that the device with this serial number runs now, relative to the app data folder. */
  getGcodePath(snCode: string): string {
    const task = this.deviceTask(snCode);
    return this.isScreenPrint ? task.gcodeRoot + this.currentFile : task.gcode;
  }

  /** The program for the next run, relative to the app data folder. */
  getTaskRootGcodePath(): string {
    const { tempTask } = this.taskManager;
    if (!this.isScreenPrint) return tempTask.gcode;
    const task = this.isRepeated ? this.deviceTask(this.ext.deviceInfo.snCode) : tempTask;
    return task.gcodeRoot + this.currentFile;
  }

  getWalkBorderData(): WalkBorderParams {
    return this.ext.gcodeBuilder.getWalkBorderParams();
  }

  /** Writes a framing manifest for every layer. */
  async buildManyBorderManifest(): Promise<void> {
    const { parser } = this;
    parser.isWalkBorder = true;
    try {
      for (const elements of this.layerOrder) await this.buildBorderManifest(elements);
    } finally {
      parser.isWalkBorder = false;
    }
  }

  private async buildBorderManifest(elements: ProcessElement[]): Promise<void> {
    const { ext, parser } = this;
    const { gcodeBuilder, dataSource } = ext;
    const params = this.getWalkBorderData();
    const layerId = elements[0]!.layer_id;
    const contour =
      params.mode === 'outline' && dataSource?.canvasManager.extractContours(elements.map(({ id }) => id!));
    const frame = contour || rectPathData(boxOfRect(Bounds.around(elements.map(canvasBox)).rect));
    await parser.createBorderElements(frame, params, undefined, `${layerId}-border.svg`);
    await gcodeBuilder.genProcessParams();
    await gcodeBuilder.genProcessElements();
    await gcodeBuilder.generalGcodeHeadAndTail({ isWalkBorder: true });
    await parser.setup(undefined, `${layerId}-${GcodeFileLayout.borderManifest}`);
  }

  private get parser(): JobDataParser {
    const { dataParser } = this.ext;
    if (!dataParser) throw new Error('No job has been parsed.');
    return dataParser;
  }

  private get layers(): LayerEntry[] {
    return this.ext.extInfo.layerOrder ?? [];
  }

  private get currentFile(): string {
    return gcodeFile(this.layers[this.ext.extInfo.currentProcessLayer ?? 0]!);
  }

  /** The next run repeats programs of the previous task. */
  private get isRepeated(): boolean {
    return Boolean(this.ext.againProcess) || this.layers.every(({ isDone }) => isDone);
  }

  private deviceTask(snCode = ''): ProcessTaskFiles {
    return this.taskManager.getTask(snCode);
  }
}

function groupByLayer(elements: readonly ProcessElement[]): ProcessElement[][] {
  const layers = new Map<number, ProcessElement[]>();
  for (const element of elements) {
    const layerId = element.layer_id ?? 0;
    const layer = layers.get(layerId);
    if (layer) layer.push({ ...element });
    else layers.set(layerId, [{ ...element }]);
  }
  return [...layers].sort(([a], [b]) => a - b).map(([, layer]) => layer);
}

function layerEntry({ id, layer_id, layerTag }: ProcessElement): LayerEntry {
  return { id: id!, layer_id, layerTag: layerTag as string | undefined };
}
