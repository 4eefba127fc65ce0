import type { NativeService, PhoneContext } from '../service';
import { bedPhotoKit } from './xwasm-bed-photos';
import { calibrationKit } from './xwasm-calibration';
import { gavroKit } from './xwasm-gavro';
import { heightKit } from './xwasm-heights';
import { imageKit } from './xwasm-images';
import { printKit } from './xwasm-prints';
import { programKit } from './xwasm-programs';
import { uvCalibrationKit } from './xwasm-uv-calibration';
import { uvPrintKit } from './xwasm-uv-prints';
import { uvScanKit } from './xwasm-uv-scans';

/**
 * The functions of the algorithm kit that jobs need. Element files and manifests are those of the app's job folder; a result
 * with a `code` other than 0 is a failure.
 */
export const xwasm = (phone: PhoneContext): NativeService => ({
  ...heightKit(phone),
  ...imageKit(phone),
  ...programKit(phone),
  ...calibrationKit(phone),
  ...bedPhotoKit(phone),
  ...gavroKit(phone),
  ...printKit(phone),
  ...uvPrintKit(phone),
  ...uvScanKit(phone),
  ...uvCalibrationKit(phone),
});
