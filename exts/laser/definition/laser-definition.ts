import type { ExtDefinition } from '@/ext-framework/contract/definition';
import type { ProcessMode } from '@/ext-framework/contract/processing';
import type { ReportTables } from '@/ext-framework/core/reports/reporting-ext';
import type { GcodeTemplates } from '@/gcode/device-config';
import type { lrProcess } from '@/gcode/devices/lr-series/base/config';
import type { LaserEntry } from '../api/requests';
import type { CalibrationRecord } from '../calibration/calibration-record';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import type { LightMapping } from '../series/fill-light';
import type { resourcePath } from './resource-path';
import type { usePermissions } from './use-permissions';

/** A setting whose form in the machine differs from the one that pages show. */
type SettingConverter = readonly [
  /** An empty record if the value is sent as it is. */
  toDevice: ((value: number) => string) | Readonly<Record<string, never>>,
  fromDevice: (value: unknown) => unknown,
];

/** In pixels. */
export interface PhotoSize {
  readonly width: string;
  readonly height: string;
}

/** The record of one laser model: everything in which the models differ. */
export interface LaserDefinition
  extends ExtDefinition<never>,
    ReportTables<SabloMaxDevice>,
    CalibrationRecord {
  versionId: string;
  deviceCode?: string;
  /** The machine's lasers, and the name of each by its wavelength. */
  laserType: readonly string[];
  laserTypeAlias: Readonly<Partial<Record<string, string>>>;
  protocols: {
    network(ext: SabloMaxDevice): LaserEntry[];
    networkNew(ext: SabloMaxDevice): LaserEntry[];
  };
  process: ExtDefinition['process'] & typeof lrProcess;
  templates: GcodeTemplates;
  /** By configuration key. */
  calibration: Readonly<Record<string, SettingConverter>>;
  supportUrls: Record<string, string>;
  /** The modes in which each feature exists. */
  usePermissions: Readonly<Record<keyof typeof usePermissions, readonly ProcessMode[]>>;
  /** File names in the folder that each machine has on the phone. */
  resourcePath: typeof resourcePath;
  /** Kinds of buttons by the machine's own numbers. */
  buttonTypeMap: Readonly<Record<string, string>>;

  /** The distance from the zero of the z axis to the work plane, in mm. */
  PLANE_LOW_LIMIT: number;
  fillLightNumber: 1 | 2;
  /** "offset" if missing. */
  fillLightPercentMapping?: LightMapping;
  cameraNumber: 1 | 2;
  /** Of a photo, in pixels. */
  PHOTO_RATIO_NORMAL: PhotoSize;
  /** The size of the cheaper camera's photos, which is also the one that the kit corrects. */
  PHOTO_RATIO_REDUCTION: PhotoSize;
  /** Photos of the bed are taken at half their size. */
  halvesPhotos?: boolean;
  /** The cheaper camera hangs upside down. */
  turnsReducedPhotos?: boolean;
  /** The exposure of the only camera is set in the same way as on machines with two. */
  exposesByStream?: boolean;
  /** The fill lights for finding marks on the bed, in percent. The others stay as they are. */
  calibrationLight: Readonly<Partial<Record<'fillLightBrightFront' | 'fillLightBrightBack', number>>>;
  /** The height of the material is measured from a zero that the user can set. */
  supportThicknessCalibration?: boolean;
  /** The crop of camera pictures, for machines whose own file doesn't contain it. */
  cameraGeometry?: object;
  /** The machine has a calibration of its infrared light for each place of the bed. */
  hasLocalInfrared?: boolean;
  /** The flame alarm has levels of sensitivity. */
  canSetFlameLevel: boolean;
  /** Editions with a safety key, by their `sku`. */
  safetyKeySkus: readonly string[];
  /** The command that switches the blue laser on in programs for machines whose safety key is in use. */
  safetyKeyBlueLight?: string;
  /** The machine has a button for frames. With old firmware, the frame is sent before its job. */
  hasFrameButton: boolean;
  /** The host decides whether its users may let the machine work with an open lid. */
  hostDecidesOnOpenLid?: boolean;
  /** The infrared laser can be warmed up before every job. */
  canPreheat?: boolean;
  /** The second laser is named first. */
  isSecondLaserFirst?: boolean;
}
