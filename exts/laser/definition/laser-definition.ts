import type { ExtDefinition } from '@/ext-framework/contract/definition';
import type { ApiEntry } from '@/ext-framework/contract/device-api';
import type { ProcessMode } from '@/ext-framework/contract/processing';
import type { ReportMap } from '@/ext-framework/core/reports/report-map';
import type { GcodeTemplates } from '@/gcode/device-config';
import type { lrProcess } from '@/gcode/devices/lr-series/base/config';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import type { LightMapping } from '../series/fill-light';
import type { resourcePath } from './resource-path';
import type { usePermissions } from './use-permissions';

/** A setting whose form in the machine differs from the one that pages show. */
export type SettingConverter = readonly [
  toDevice: ((value: number) => string) | undefined,
  fromDevice: (value: unknown) => unknown,
];

/** The record of one laser model: everything in which the models differ. */
export interface LaserDefinition extends ExtDefinition<never> {
  protocols: {
    network(ext: SabloMaxDevice): ApiEntry[];
    networkNew(ext: SabloMaxDevice): ApiEntry[];
  };
  /** What to do with the machine's reports. */
  socketInfo: ReportMap<SabloMaxDevice>;
  process: ExtDefinition['process'] & typeof lrProcess;
  templates: GcodeTemplates;
  /** By configuration key. */
  calibration: Readonly<Record<string, SettingConverter>>;
  supportUrls: Record<string, string>;
  /** The modes in which a feature is there. */
  usePermissions: Readonly<Record<keyof typeof usePermissions, readonly ProcessMode[]>>;
  /** File names in the folder that each machine has on the phone. */
  resourcePath: typeof resourcePath;
  /** Kinds of buttons by the machine's own numbers. */
  buttonTypeMap: Readonly<Record<string, string>>;

  /** From the zero of the z axis to the work plane, in mm. */
  PLANE_LOW_LIMIT: number;
  fillLightNumber: 1 | 2;
  /** "offset" when absent. */
  fillLightPercentMapping?: LightMapping;
  cameraNumber: 1 | 2;
  /** The flame alarm has levels of sensitivity. */
  canSetFlameLevel: boolean;
  /** Editions with a safety key, by their `sku`. */
  safetyKeySkus: readonly string[];
}
