import { LID_KEY } from '../calibration/failures';
import { ScanError, type ScanFault } from '../motion/motion-error';

const INSPECTION_FAILED = 'device.pv220.nozzle_inspection_failed';
export const CLOSE_LID = 'device.pv220.close_lid_before_nozzle';

export interface RefusalDetails {
  args?: Record<string, unknown>;
  /** Shown instead of the key's text. */
  text?: string;
  /** The native screens have a dialog of their own for this. */
  blockedBy?: 'headTempHigh';
}

/** Why an inspection doesn't begin, or ends early. */
export class InspectionRefusal extends Error {
  constructor(
    readonly key: string = INSPECTION_FAILED,
    readonly details: RefusalDetails = {},
  ) {
    super(details.text ?? key);
  }
}

const heightKeys: Readonly<Partial<Record<ScanFault, string>>> = {
  SCAN_LIGHT_PATH_POLLUTION: 'device.pv220.height_light_path_pollution',
  SCAN_OBSTRUCTION_OR_OVERFLOW: 'device.pv220.height_detect_obstruction_or_overflow',
};

/** For failures on the head's way to where it prints. */
export function heightRefusal(error: unknown): InspectionRefusal {
  if (!(error instanceof ScanError)) return new InspectionRefusal();
  const { code, args } = error;
  return new InspectionRefusal(heightKeys[code] ?? 'device.pv220.height_measurement_failed', { args });
}

/** For the reasons that end any run. A calibration has another text for the open lid. */
export const dangerRefusal = (code: string) => new InspectionRefusal(code === LID_KEY ? CLOSE_LID : code);
