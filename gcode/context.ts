import type { GeneratorDataParser } from './job/generator-data-parser';
import type { BorderOutline, CanvasDeviceData, CanvasElement, MaskInfo, ParameterRecord } from './job/types';

export const GENERATE_TYPE = { PROCESS: 'process', WALK_BORDER: 'walkBorder', ALL: 'all' } as const;

export interface CanvasInfo {
  /** The canvas of a project file that is processed; the one that was active by default. */
  activeCanvasId?: string;
  /** Where the rotary axis lies on the canvas; a number is the start on the first axis. */
  centralAxisPosition?: number | { startX: number; startY: number };
  maskInfo?: MaskInfo;
  /** A drawn outline that is framed in place of the job's rectangle. */
  framingBorderSvgInfo?: BorderOutline;
}

/** Further passes over the displays of a kind: each list entry is one pass, the first the display itself. */
export interface MultiParameter {
  bitmap?: readonly ParameterRecord[];
  engrave?: readonly ParameterRecord[];
  score?: readonly ParameterRecord[];
  /** "blue": what the blue laser does comes first. */
  priority?: string;
}

export interface ProcessingOptions {
  /** The record that the device's extension keeps. */
  deviceInfo?: Readonly<Record<string, unknown>>;
  canvasInfo?: CanvasInfo;
  multiParameter?: MultiParameter;
}

/** What a program is asked for. */
export interface GenerateContext {
  /** An extension id. */
  deviceType: string;
  /** One of `GENERATE_TYPE`; any other value counts as "all". */
  type: string;
  canvasData: CanvasElement[];
  deviceData: CanvasDeviceData;
  /** Their tags in the order of processing; by default that of the canvas data. */
  layerOrder?: string[];
  processingOptions?: ProcessingOptions;
  /** The order that the program is made for. */
  ordered?: AbortSignal;
}

/** The kit's answer and what was made of the job; a failure fails the call. */
export interface GenerateResult {
  code: number;
  gcode?: string | string[];
  outputFile?: string;
  /** The framing program, relative to the app data folder. */
  border?: string;
  /** The canvas cannot show what the program burns. */
  noPreview?: boolean;
  gcodePreViewPath?: string;
  snapShotScale?: number;
  dataParser: GeneratorDataParser;
}
