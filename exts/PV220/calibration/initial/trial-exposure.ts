import { failureText } from '@/common/failure-text';
import type { Exposure } from '../../model/calibration-constants';
import type { UvPrinter } from '../../uv-printer';
import { sensorExposure } from '../borrowed-states';

const TAG = '[pv220][init-calibration][exposure]';

export interface ExposureTrial {
  set(exposure: Exposure): Promise<void>;
  /** Keeps the powers that were tried last. */
  keep(): void;
}

/** Tries powers of the sensor's lights. In the end the former powers are restored, unless `keep` was called. */
export async function tryExposures<T>(
  ext: UvPrinter,
  phase: (trial: ExposureTrial) => Promise<T>,
): Promise<T> {
  const run = ext.runs.begin(TAG, { second: 'beside' });
  const state = sensorExposure(ext);
  try {
    return await phase({
      set: (exposure) => run.borrow(state, JSON.stringify(exposure)),
      keep: () => run.keep(state.name),
    });
  } finally {
    await run
      .end()
      .catch((error) => ext.logError(TAG, 'the former one comes back later', failureText(error)));
  }
}
