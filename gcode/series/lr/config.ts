import type { DeviceGcodeConfig } from '../../device-config';
import type { JobProcessConfig } from '../../job/note';
import type { CanvasDeviceData, ProcessingArea } from '../../job/types';
import type { TemplateValues } from '../../template-expression';

export interface LrProcessConfig extends JobProcessConfig {
  /** What every manifest starts from; the records are keyed by processing mode. */
  buildParams: {
    delta: number;
    neg_sign: number;
    swap_xy: number;
    enableRelative: boolean;
    /** mm/s² */
    accel: number;
    overScanRequired: boolean;
    rollerMultiple: number;
    rollerMultipleObject: Partial<Record<string, number>>;
    /** The feed of the rotary axis. */
    speed: Partial<Record<string, number>>;
  };
  /** The processing types that may run in the order of the shortest way. */
  smartSupportType: readonly string[];
}

/** Converts a setting from the number that pages show to the text that the machine keeps. */
type ToDevice = (value: number) => string;

export interface LrGcodeConfig extends DeviceGcodeConfig {
  readonly process: LrProcessConfig;
  readonly calibration: {
    readonly ConveyorURate: readonly [ToDevice, unknown];
    readonly ConveyorAngleCompensate: readonly [ToDevice, unknown];
  };
  /** From the zero of the z axis to the work plane, in mm. */
  readonly PLANE_LOW_LIMIT: number;
}

/** The record that the device's extension keeps. */
export type LrDeviceInfo = Readonly<Record<string, unknown>>;

/** What a manifest of the series is filled from. */
export interface LrTransformOptions {
  config: Omit<LrGcodeConfig, 'area'>;
  deviceData: CanvasDeviceData;
  deviceInfo: LrDeviceInfo;
  processingArea: ProcessingArea;
  isWalkBorder: boolean;

  /** How far beside its target the blue laser frames, in mm. */
  walkBorderBlueOffset?: { x: number; y: number };
  /** Switches to the blue laser; "G21" by default. */
  blueLightCommand?: string;
  /** Values that only the templates of some models ask for. */
  extraHead?: TemplateValues;
  extraTail?: TemplateValues;
}
