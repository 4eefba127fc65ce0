import type { BuildParams, DeviceGcodeConfig, SeriesProcessConfig } from '../../device-config';
import type { ParameterRecord, WalkBorderParams } from '../../job/types';
import type { DeviceInfo, TransformOptions } from '../../strategies/transforms';
import type { TemplateValues } from '../../template-expression';

export interface LrProcessConfig extends SeriesProcessConfig {
  /** The records are keyed by processing mode. */
  buildParams: BuildParams & {
    rollerMultipleObject: Partial<Record<string, number>>;
    /** The feed of the rotary axis. */
    speed: Partial<Record<string, number>>;
  };
  /** The processing types that may run in the order of the shortest way. */
  smartSupportType: readonly string[];
}

/** Converts a setting from the number that pages show to the text that the machine keeps. */
type ToDevice = (value: number) => string;

/** Decides how a model frames, from the settings of its mode, the machine's information and the outline's length in mm. */
export type LrFraming = (
  defaults: WalkBorderParams,
  deviceInfo: DeviceInfo,
  length: number,
) => WalkBorderParams;

export interface LrGcodeConfig extends DeviceGcodeConfig {
  readonly process: LrProcessConfig;
  readonly calibration: {
    readonly ConveyorURate: readonly [ToDevice, unknown];
    readonly ConveyorAngleCompensate: readonly [ToDevice, unknown];
  };
  /** From the zero of the z axis to the work plane, in mm. */
  readonly PLANE_LOW_LIMIT: number;
  /** The short wait with which a job begins. */
  readonly startDwell: string;
  /** If missing, the settings of the mode are used as they are. */
  readonly framing?: LrFraming;
  /** Whether the machine frames in its pass-through mode. */
  readonly isPassThrough?: (deviceInfo: DeviceInfo) => boolean;
  /** Gives a display's parameters a light that burns, on machines where another one only frames. */
  readonly withBurningLight?: (params: ParameterRecord) => ParameterRecord;
}

/** What a manifest of the series is made from. */
export interface LrTransformOptions extends TransformOptions<Omit<LrGcodeConfig, 'area'>> {
  /** How far beside its target the blue laser frames, in mm; by default that of the pass-through mode. */
  walkBorderBlueOffset?: { x: number; y: number };
  /** Switches to the blue laser; "G21" by default. */
  blueLightCommand?: string;
  /** Values that only the templates of some models ask for. */
  extraHead?: TemplateValues;
  extraTail?: TemplateValues;
}
