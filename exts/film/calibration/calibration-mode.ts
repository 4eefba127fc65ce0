import type { DeviceExtBase } from '@/ext-framework/core/base/device-ext-base';
import { borrowed } from '@/ext-framework/core/runs/borrowed';
import { offerToEnd } from '@/ext-framework/core/runs/offer-to-end';
import type { FilmApis } from '../api/requests';
import { FilmDeviceStatus } from '../tables/device-status';

type Printer = DeviceExtBase & { apis: FilmApis | null };

/** No calibration takes longer. */
const LONGEST_MS = 3_600_000;

/** While a printer is in its calibration, it refuses prints, cleanings and the next calibration. */
export const calibrationMode = (ext: Printer) =>
  borrowed<boolean>({
    name: 'calibration',
    longestMs: LONGEST_MS,
    former: () => false,
    async current() {
      const { curMode } = await ext.apis!.runningStatus!<{ curMode?: { mode?: string } }>();
      return curMode && curMode.mode === FilmDeviceStatus.P_CALIBRATIPON;
    },
    // Only the end is sent. The printer enters the mode with its first order.
    write: async (isOn) =>
      isOn || ext.apis!.completePrintCalib!({ data: { action: 'stop', result: 'failed' } }),
  });

/**
 * To be called whenever a calibration is why the printer refuses something: the phone that has started it may be gone, and
 * nobody else would end it.
 */
export function offerToEndCalibration(ext: Printer): void {
  const isCalibrating = () => ext.deviceInfo.curStatus === FilmDeviceStatus.P_CALIBRATIPON;
  if (isCalibrating()) offerToEnd(ext, () => calibrationMode(ext).write(false), isCalibrating);
}
