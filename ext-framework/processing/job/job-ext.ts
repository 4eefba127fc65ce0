import type { Logger } from '@/common/log';
import type { JobDataParser } from '@/gcode/job/data-parser';
import type { JobProcessConfig } from '@/gcode/job/note';
import type { MaskInfo, WalkBorderParams } from '@/gcode/job/types';
import type { ExtDeviceContext } from '../../contract/device-context';
import type { ProjectDataSource } from '../../contract/project-data';
import type { TaskManager } from '../../contract/task-manager';
import type { ExtJobPlatform } from './data-parser';
import type { GcodeBuilder } from './gcode-builder';
import type { PreparedJobs } from './prepared-jobs';
import type { SegmentedProcess } from './segmented-process';

/** One layer of a job that runs layer by layer, as pages show it. */
export interface LayerEntry {
  /** The id of the layer's first element. The layer's files are named after it. */
  id: string;
  layer_id?: number;
  layerTag?: string;
  /** The estimate in seconds, or -1. */
  time?: number;
  isDone?: boolean;
  timeUse?: number;
}

export interface LayerInfo {
  /** Index into `layerOrder`. */
  currentProcessLayer?: number;
  layerOrder?: LayerEntry[];
}

/** What the preparation of a job needs of its extension. */
export interface JobExt {
  readonly id: string;
  readonly config: { readonly process?: JobProcessConfig };
  readonly deviceContext: ExtDeviceContext & { readonly maskInfo?: MaskInfo };
  readonly deviceInfo: { readonly power?: unknown; readonly snCode?: string };
  readonly dataSource?: ProjectDataSource | null;
  readonly taskManager: TaskManager;
  readonly isInProcessing: boolean;
  /** The last job is repeated. */
  readonly againProcess?: boolean;
  readonly dataParser?: JobDataParser;
  readonly walkBorderParams?: Partial<WalkBorderParams> & { canvasId?: string };
  /** Converts the framing power to the model's own scale. */
  mapPower?(params: WalkBorderParams): WalkBorderParams;
  createLogger(tag: string): Logger;
  showMessage(message: { key: string; type: string; contentI18nKey: string }): unknown;

  /** A record that is assigned is merged into the known one, and announced. */
  get extInfo(): LayerInfo;
  set extInfo(info: LayerInfo);
  get taskDeviceInfo(): { totalTime?: unknown };
  set taskDeviceInfo(info: { totalTime?: unknown });

  /** The curve measurement of models that have one. */
  readonly curve?: { updateCylCurveMeasureData(): unknown };
  readonly gcodeBuilder: GcodeBuilder;
  readonly segmentedProcess: SegmentedProcess;
  readonly programs: PreparedJobs;
}

export function createJobPlatform({ deviceContext }: JobExt, logger: Logger): ExtJobPlatform {
  const { appDataPath, fileHelper: fs, zqm } = deviceContext;
  return { appDataPath, fs, zqm, logger, now: () => new Date(), random: Math.random };
}
