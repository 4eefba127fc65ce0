import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import type { DeviceExtBase } from '@/ext-framework/core/base/device-ext-base';
import type { PathValues } from '@/ext-framework/core/state/path-store';
import type { FilmApis } from '../api/requests';
import type { FilmInfo } from '../film-info';
import type { FilmPictures } from '../pictures/film-pictures';
import type { FilmCalibrationController } from './film-calibration-controller';

type CalibratedField =
  'connectedRoaster' | 'autoKnifeCut' | 'isNozzleCompensate' | 'printHead' | 'colorHeadSN' | 'whiteHeadSN';
type CalibratedPrinterInfo = DeviceInfo & Pick<FilmInfo, CalibratedField>;

/** What the calibration needs of a film printer. */
export interface CalibratedPrinter extends DeviceExtBase<CalibratedPrinterInfo> {
  apis: FilmApis | null;
  /** The app's folder, and the printer's own folder in it. */
  readonly basePath: string;
  readonly commonPath: string;
  /** The native screens show the calibration. */
  readonly isKwsService: boolean;
  /** When set, the notices about the knife that follow show their dialogs. */
  isCuttingFlag: boolean;
  updateReactiveData(path: string, value: unknown): void;
  updateReactiveData(values: PathValues): void;
  isDeviceAvailable(options: { action: 'clean' | 'calibration' }): boolean;
  assertNotBusy(action: 'calibration'): void;
  /** Answers whether the printer is awake in the end. */
  wake(): Promise<boolean>;
  /** Answers undefined after a failure. */
  getDeviceConfig(query: { kv: string | string[] }): Promise<Record<string, unknown> | undefined>;
  setDeviceConfig(kv: Record<string, unknown>): Promise<unknown>;
  updateGtmDeviceInfo(): void;
  readonly calibration: FilmCalibrationController;
  /** The pictures of the current theme. */
  getRes(): FilmPictures;
}
