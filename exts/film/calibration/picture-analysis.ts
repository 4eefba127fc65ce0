import { askTwice } from '@/common/timing';
import { writeWhole } from '@/common/whole-file';
import type { CalibrationAnalysis } from '@/ext-framework/contract/algorithm-kit';
import { parseJsonOr } from '../../printer-core/parse-json';
import type { CalibratedPrinter } from './calibrated-printer';
import type { CalibErrorCode } from './calibration-terms';

export interface PictureAnalysis {
  /** Nothing but 0 is a success. */
  code: CalibErrorCode;
  message?: string;
  /** JSON text. */
  calibResultInfo: string;
  err?: string;
}

/** What the pictures of a step say. */
export interface CalibrationFindings {
  result?: string;
  detectStatus?: number;
  value?: Record<string, unknown>;
  paramStep?: unknown;
  paramWhiteY?: unknown;
  nozzle?: unknown;
}

/** The error code for pictures that can't be evaluated. */
export const UNREADABLE = -1;

const failure = (error: unknown, fallback: string): PictureAnalysis => {
  const { code = UNREADABLE, message = fallback } = (error ?? {}) as Partial<PictureAnalysis>;
  return { code: code === 0 ? UNREADABLE : code, message, calibResultInfo: '{}' };
};

export function readFindings({ calibResultInfo }: PictureAnalysis): CalibrationFindings {
  return parseJsonOr(calibResultInfo || '{}', { result: 'failed', detectStatus: UNREADABLE }) ?? {};
}

/** Where the pictures of a step go. */
interface PicturePlace {
  archive: string;
  folder: string;
}

/** Brings the pictures that the printer has taken to the phone. Answers why that failed, or nothing. */
export async function fetchPictures(
  ext: Pick<CalibratedPrinter, 'apis' | 'fileHelper' | 'logError'>,
  { archive, folder }: PicturePlace,
): Promise<PictureAnalysis | undefined> {
  const { apis, fileHelper } = ext;
  let pictures: unknown;
  try {
    // Asked twice: after a lost answer, the pattern would have to be printed again.
    pictures = await askTwice(() => apis!.getCalibPicture!());
  } catch (error) {
    ext.logError('[PV210Calib] getCalibPicture reject', error);
    return failure(error, 'getCalibPicture rejected');
  }
  if (!(pictures instanceof Blob || pictures instanceof ArrayBuffer)) {
    ext.logError('[PV210Calib] getCalibPicture failed', pictures);
    return failure(pictures, 'getCalibPicture failed');
  }
  try {
    // Old pictures go first: if the phone is full and can't write the new ones, the old ones would be measured instead.
    for (const before of [folder, archive]) await fileHelper.removeSync(before);
    await writeWhole(fileHelper, archive, () => fileHelper.writeData(archive, pictures));
    await fileHelper.unzipGzToDir(archive, folder);
    return undefined;
  } catch (error) {
    ext.logError('[PV210Calib] unpack pictures', error);
    return failure(error, 'pictures not unpacked');
  }
}

/** Has the phone's algorithm kit measure them. */
export async function analysePictures(
  { commonPath, deviceContext }: Pick<CalibratedPrinter, 'commonPath' | 'deviceContext'>,
  calibAction: string,
  imgPath: string,
): Promise<PictureAnalysis> {
  const onnxPath = `${commonPath}/onnx/`;
  try {
    const answer = await deviceContext.zqm.getDtfCameraCalibResultSync({ calibAction, imgPath, onnxPath });
    return readAnswer(answer);
  } catch (error) {
    return { code: UNREADABLE, calibResultInfo: '{}', err: JSON.stringify(error) };
  }
}

function readAnswer(answer: CalibrationAnalysis | undefined): PictureAnalysis {
  const { code = UNREADABLE, message, calibResultInfo, data } = answer ?? {};
  return { code, message, calibResultInfo: calibResultInfo ?? data?.calibResultInfo ?? '{}' };
}
