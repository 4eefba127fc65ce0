import type { GeneratorDataParser } from './job/generator-data-parser';
import type { BorderOutline, CanvasDeviceData, CanvasElement, MaskInfo, ParameterRecord } from './job/types';

export const GENERATE_TYPE = { PROCESS: 'process', WALK_BORDER: 'walkBorder', ALL: 'all' } as const;

export interface CanvasInfo {
  /** The canvas of the project file that is processed; by default the one that was active. */
  activeCanvasId?: string;
  /** Where the rotary axis lies on the canvas; a number is the start on the first axis. */
  centralAxisPosition?: number | { startX: number; startY: number };
  maskInfo?: MaskInfo;
  /** A drawn outline that is framed in place of the job's rectangle. */
  framingBorderSvgInfo?: BorderOutline;
}

/** Further passes over the displays of a kind. Each entry of a list is one pass; the first is the display itself. */
export interface MultiParameter {
  bitmap?: readonly ParameterRecord[];
  engrave?: readonly ParameterRecord[];
  score?: readonly ParameterRecord[];
  /** With "blue", everything that the blue laser does comes first. */
  priority?: string;
}

export interface ProcessingOptions {
  /** The device's information, as its extension keeps it. */
  deviceInfo?: Readonly<Record<string, unknown>>;
  canvasInfo?: CanvasInfo;
  multiParameter?: MultiParameter;
}

/** What a program is made from. */
export interface GenerateContext {
  /** An extension id. */
  deviceType: string;
  /** One of `GENERATE_TYPE`; any other value counts as "all". */
  type: string;
  canvasData: CanvasElement[];
  deviceData: CanvasDeviceData;
  /** The tags of the layers in the order of processing; by default that of the canvas data. */
  layerOrder?: string[];
  processingOptions?: ProcessingOptions;
  /** The order for which the program is made. */
  ordered?: AbortSignal;
}

/** The kit's answer, and what was made of the job. A failure makes the call fail. */
export interface GenerateResult {
  code: number;
  gcode?: string | string[];
  outputFile?: string;
  /** The framing program, relative to the app data folder. */
  border?: string;
  /** The canvas can't show what the program burns. */
  noPreview?: boolean;
  gcodePreViewPath?: string;
  snapShotScale?: number;
  dataParser: GeneratorDataParser;
}
