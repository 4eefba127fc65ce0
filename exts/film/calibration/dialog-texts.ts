import type { FilmPictures } from '../pictures/film-pictures';
import { CalibAction, CalibFailure, CalibSubStatus } from './calibration-terms';

const { DETECTING, CALIBRATING, RETRY, CLEANING, FINISHED, SKIPED, NONE } = CalibSubStatus;

/** Only a step at work shows its text; the others show a sign. */
export const calibSubStatusLabels: Readonly<Record<string, string>> = {
  [DETECTING]: 'device.pv210.detecting',
  [CALIBRATING]: 'device.pv210.calibrating_2',
  [RETRY]: 'device.pv210.redetecting',
  [CLEANING]: 'device.pv210.cleaning_2',
  [FINISHED]: 'FINISHED',
  [SKIPED]: 'skipping_automatically',
  [NONE]: '',
  all: '',
};
export { calibSubStatusLabels as CalibrationStatusText };

interface ProgressRow {
  title: string;
  /** The field of the reactive data that holds the status of the row. */
  field: string;
  /** States in which the row is at work. */
  busy: readonly string[];
}

export const progressRows: readonly ProgressRow[] = [
  {
    title: 'device.pv210.calibration_camera',
    field: 'camSubStatus',
    busy: [RETRY, CALIBRATING, CLEANING],
  },
  {
    title: 'device.pv210.detecting_nozzle_orifice',
    field: 'nozzSubStatus',
    busy: [RETRY, DETECTING, CLEANING],
  },
  { title: 'device.pv210.calibrating', field: 'headSubStatus', busy: [RETRY, CALIBRATING, CLEANING] },
];

interface FailureTexts {
  picture: keyof FilmPictures;
  title: string;
  text: string;
  /** A page of the documentation. */
  help: string;
}

const unreadable: FailureTexts = {
  picture: 'calibrationManual',
  title: 'device.pv210.image_recognition_error',
  text: 'device.pv210.error_caused_automatic',
  help: '/doc/Velmora/Image-recognition-error',
};

const byAction: Readonly<Partial<Record<string, FailureTexts>>> = {
  [CalibAction.CAMERA]: { ...unreadable, picture: 'calibrationCameraError' },
  [CalibAction.NOZZLE]: {
    picture: 'calibrationWorkHeadError',
    title: 'device.pv210.severe_nozzle_blockage',
    text: 'device.pv210.nozzle_blockage_prevents',
    help: '/doc/Velmora/Nozzle-blocked',
  },
};

/** Failures that don't come from the analysis of the pictures. */
const reasons: Readonly<Partial<Record<string, string>>> = {
  [CalibFailure.DISCONNECTED]: 't7k_app.calibration_disconnected',
  [CalibFailure.SILENT]: 't7k_app.calibration_no_answer',
  [CalibFailure.REFUSED]: 't7k_app.failed_please_try',
  // Failures while pictures were fetched.
  timeout: 't7k_app.calibration_no_answer',
  disconnected: 't7k_app.calibration_disconnected',
  // Pictures don't come through the cloud, which may be the only connection left.
  COMMON_CLOUD_ONLY: 't7k_app.calibration_disconnected',
  [CalibFailure.NOT_STORED]: 't7k_app.calibration_not_stored',
};

export function failureTexts(action: string, errorCode: unknown): FailureTexts & { code: string } {
  const reason = reasons[String(errorCode)];
  if (reason) {
    return { ...unreadable, title: 'device.pv210.calibration_failed', text: reason, code: '' };
  }
  return { ...(byAction[action] ?? unreadable), code: errorCode ? `(${errorCode})` : '' };
}
