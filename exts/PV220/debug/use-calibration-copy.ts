/*
 * Keeps track of whether a local calibration file exists and which path is configured for it, and
 * can fetch or delete that file. Both actions refresh the two refs afterwards. fetch hands its
 * outcome back to the caller, while remove stores its own in the shared results under FETCH_ID.
 */
import { ref } from 'vue';
import { failureText } from '@/common/failure-text';
import type { UvPrinterExt } from '../device/uv-printer-ext';
import { done, failed, type Steps } from './use-steps';

export const FETCH_ID = 'fetchCalib';

/** The phone's copy of the sensor's calibration. */
export function useCalibrationCopy(ext: UvPrinterExt, { results }: Steps) {
  const { calibDataManager, cisScanManager, deviceControl } = ext;
  /** Undefined until it has been looked for. */
  const isThere = ref<boolean>();
  const configuredPath = ref('');

  async function refresh(): Promise<void> {
    isThere.value = await calibDataManager.exists();
    configuredPath.value = cisScanManager.getConfigManager().getAll().cisCalibDataPath;
  }

  return {
    isThere,
    configuredPath,
    refresh,
    async fetch() {
      const isFetched = await deviceControl.fetchCisCalibFile();
      // Also runs when the fetch answers false, because an older copy may still be there to show.
      await refresh();
      return isFetched
        ? done(`拉取成功，落盘到 ${calibDataManager.getAbsolutePath()}`)
        : failed('拉取失败（ext.apis.getCISCaliFile 不可用 / 设备未连接 / HTTP 失败），且本地无缓存');
    },
    async remove(): Promise<void> {
      try {
        await calibDataManager.remove();
        await refresh();
        results[FETCH_ID] = done('已删除本地 cisCalibData.json，下次 captureBackground 会触发重新拉取');
      } catch (error) {
        results[FETCH_ID] = failed(`删除失败：${failureText(error)}`);
      }
    },
  };
}
