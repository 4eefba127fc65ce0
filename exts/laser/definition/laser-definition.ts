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
  /** An empty record for what is sent as it is. */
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
  /** Its lasers, and what each is called: by its wavelength. */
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
  /** Of a photo, in pixels. */
  PHOTO_RATIO_NORMAL: PhotoSize;
  /** What the cheaper camera takes, and what the kit corrects. */
  PHOTO_RATIO_REDUCTION: PhotoSize;
  /** Photos of the bed are taken at half their size. */
  halvesPhotos?: boolean;
  /** The cheaper camera hangs upside down. */
  turnsReducedPhotos?: boolean;
  /** The only camera is asked for its exposure as those of machines with two. */
  exposesByStream?: boolean;
  /** Fill lights by which marks on the bed are found, in percent; the others stay. */
  calibrationLight: Readonly<Partial<Record<'fillLightBrightFront' | 'fillLightBrightBack', number>>>;
  /** The height of the material is measured from a zero that the user can set. */
  supportThicknessCalibration?: boolean;
  /** What camera pictures are cut to, where the machine's own file doesn't say it. */
  cameraGeometry?: object;
  /** The machine has a calibration of its infrared light for each place. */
  hasLocalInfrared?: boolean;
  /** The flame alarm has levels of sensitivity. */
  canSetFlameLevel: boolean;
  /** Editions with a safety key, by their `sku`. */
  safetyKeySkus: readonly string[];
  /** Switches the blue laser on in programs for machines whose safety key is in use. */
  safetyKeyBlueLight?: string;
  /** The machine's own button frames: old firmware takes the frame ahead of its job. */
  hasFrameButton: boolean;
  /** Not every host lets its users have it work with an open lid. */
  hostDecidesOnOpenLid?: boolean;
  /** The infrared laser can be warmed up ahead of every job. */
  canPreheat?: boolean;
  /** The second laser is named first. */
  isSecondLaserFirst?: boolean;
}
