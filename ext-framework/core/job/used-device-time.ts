import { formatTime } from '@/common/local-time';

/** The present time in the format of the records of used devices. */
export const usedDeviceTime = () => formatTime(new Date(), 'YYYY_MM_DD_HH_mm_ss');
