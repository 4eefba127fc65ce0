import { formatTime } from '@/common/local-time';

/** Now, as the records of used devices write it. */
export const usedDeviceTime = () => formatTime(new Date(), 'YYYY_MM_DD_HH_mm_ss');
