import type { DeviceGcodeConfig } from '../device-config';
import type { GeneratorDataParser } from '../job/generator-data-parser';
import type { CanvasDeviceData, ProcessingArea } from '../job/types';

/** The device's information, as its extension keeps it. */
export type DeviceInfo = Readonly<Record<string, unknown>>;

/** What a manifest is made from. */
export interface TransformOptions<C> {
  config: C;
  deviceData: CanvasDeviceData;
  deviceInfo: DeviceInfo;
  processingArea: ProcessingArea;
  isWalkBorder: boolean;
}

/** The commands before and after the elements of a program. */
export interface ProgramEnds {
  gcodeHead: string;
  gcodeTail: string;
}

/** How a series fills a manifest. */
export interface SeriesTransforms<C extends DeviceGcodeConfig = DeviceGcodeConfig> {
  processParams(parser: GeneratorDataParser, options: TransformOptions<C>): void;
  elements(parser: GeneratorDataParser, options: TransformOptions<C>): void;
  headAndTail(parser: GeneratorDataParser, options: TransformOptions<C>): ProgramEnds;
}
