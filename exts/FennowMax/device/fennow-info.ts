import { withoutNulls } from '@/common/records';
import type { LaserInfo } from '@/ext-framework/contract/laser-info';
import type { CalibPoint } from '../calibration/offsets';

/** What is known of a Fennow Max; lengths in mm. */
export type FennowInfo = LaserInfo & {
  // What is open, fitted or plugged in; absent until the machine has told it.
  /** The lid is closed. */
  gapCover?: boolean;
  /** The key of the machine's lock is in. */
  usbKeyIsLock?: boolean;
  smokingFan?: boolean;
  purifierStatus?: boolean;
  /** The base board below the material. */
  drawerStatus?: boolean;
  /** The riser in its place, and whether its door is closed. */
  heightenStatus?: boolean;
  heightenDoorStatus?: boolean;
  hasAirassist?: boolean;
  isHoming?: boolean;

  // The head.
  headCode?: number;
  historyHeadCode?: number;
  historyLaserPower?: number;
  laserPower?: 'laser_10W' | 'laser_20W';
  headPosition?: { X?: number; Y?: number };
  redCrossPoint1?: CalibPoint;
  redCrossPoint2?: CalibPoint;

  // Its settings.
  airAssistCut?: unknown;
  airAssistGrave?: unknown;
  extPurifierTimeout?: number;
  EXTPurifierTimeout?: number;
  purifierSpeed?: number;
  isAbnormalShakingMachine?: boolean;
  flameLevel1ValueL?: number;
  flameLevel1ValueH?: number;

  /** Homing has been ordered. */
  loadingResetHomeButton?: boolean;
  /** The tasks in the machine's own list. */
  taskList?: unknown[];

  // What pages show.
  showScreenTip?: boolean;
  showSmokeTip?: boolean;
  shouldShowGuide?: boolean;
  needMeasureStep?: boolean;
  heightSettingShow?: boolean;
  /** The lowest position of the head, when it is known. */
  heightSettingCalibZ?: number | null;
};

/**
 * Brings the machine's configuration into the form that pages show; lights in percent. Missing values are left out, so that
 * the known ones stay: without its air assist a cut may catch fire.
 */
export function normaliseConfig(config: Record<string, unknown>): FennowInfo {
  const told = withoutNulls(config);
  const own: FennowInfo = { ...told };
  if ('fillLightBrightness' in told) own.fillLight = toPercent(told.fillLightBrightness);
  if ('airassistCut' in told) own.airAssistCut = told.airassistCut || 0;
  if ('airassistGrave' in told) own.airAssistGrave = told.airassistGrave || 0;
  if ('EXTPurifierTimeout' in told) own.extPurifierTimeout = Number(told.EXTPurifierTimeout) || 0;
  return own;
}

const BRIGHTEST = 255;

export function toPercent(brightness: unknown): number {
  const light = typeof brightness === 'number' ? brightness : Number.NaN;
  if (!Number.isFinite(light) || light <= 0) return 0;
  return Math.round((Math.min(light, BRIGHTEST) / BRIGHTEST) * 100);
}

export function toBrightness(percent: unknown): number {
  const share = Math.round(Math.min(Math.max(Number(percent) || 0, 0), 100));
  return Math.round((share * BRIGHTEST) / 100);
}
