import { onMounted, onUnmounted, reactive } from 'vue';
import { formatTime } from '@/common/local-time';
import type { Cm420Ext } from '../device/cm420-ext';
import type { RunningStatus } from '../device/cm420-info';
import { stageOfWorkState } from '../states';

interface WorkStateRecord {
  workStatus?: string;
  /** The job's stage that the state stands for. */
  parsedEvent?: string;
  lastReportAt?: string;
  /** How many changes were reported since the page was opened. */
  reportCount: number;
  /** The machine's last answer. */
  running?: RunningStatus;
}

/** Follows the machine's state while the page is open. */
export function useWorkState(ext: Cm420Ext) {
  const processing = reactive<WorkStateRecord>({ reportCount: 0 });
  const take = (workStatus: string) =>
    Object.assign(processing, {
      workStatus,
      parsedEvent: stageOfWorkState(workStatus),
      lastReportAt: formatTime(new Date(), 'HH:mm:ss.SSS'),
    });
  const follow = () => {
    const { workStatus } = ext.deviceInfo.status ?? {};
    if (!workStatus || workStatus === processing.workStatus) return;
    take(workStatus);
    processing.reportCount++;
  };
  onMounted(() => {
    ext.on('UPDATE_DEVICE_INFO', follow);
    follow();
  });
  onUnmounted(() => ext.off('UPDATE_DEVICE_INFO', follow));
  return {
    processing,
    async query(): Promise<RunningStatus | undefined> {
      const running = await ext.apis!.getRunningStatus!<RunningStatus | undefined>();
      processing.running = running;
      if (running?.state) take(running.state);
      return running;
    },
  };
}
