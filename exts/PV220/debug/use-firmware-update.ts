/*
 * Checks for new firmware when the page is mounted, starts the installation on request and turns
 * what the printer reports into one state for the screen. start only gives the order; after that,
 * reports arrive through deviceInfo.fmUpdateStatus, where a watcher maps their step to a state.
 * The label and the percentage are computed from the same report. Each stage also adds a line to
 * the log.
 */
import { computed, onMounted, onUnmounted, ref, shallowRef, watch } from 'vue';
import { failureText } from '@/common/failure-text';
import type { ValueOf } from '@/common/value-set';
import type { FirmwareCheckResult } from '@/ext-framework/contract/firmware';
import { clockText } from '@/ui/dev-kit/use-call-log';
import type { UvPrinterExt } from '../device/uv-printer-ext';

export const FirmwareState = {
  CHECKING: -1,
  AVAILABLE: 0,
  UPGRADING: 1,
  SUCCEEDED: 2,
  FAILED: 3,
  UP_TO_DATE: 4,
} as const;
type State = ValueOf<typeof FirmwareState>;

const { CHECKING, AVAILABLE, UPGRADING, SUCCEEDED, FAILED, UP_TO_DATE } = FirmwareState;

const stateOfStep: Readonly<Record<string, State>> = {
  download: UPGRADING,
  upload: UPGRADING,
  updating: UPGRADING,
  success: SUCCEEDED,
  failed: FAILED,
};
const labelOfStep: Readonly<Record<string, string>> = {
  download: '固件下载中',
  upload: '固件上传中',
  updating: '固件更新中',
};

/** The download counts as the first half. */
function percentOf({ step, progress }: { step: string; progress: number }): number {
  if (step === 'success') return 100;
  // At progress 60, a download gives 30, and an upload or an update gives 80. Upload and updating
  // share the second half, so the figure falls back to 50 if updating starts again at 0.
  return Math.floor(progress / 2 + (step === 'upload' || step === 'updating' ? 50 : 0));
}

/** Looks for new firmware and installs it, as the native screens do. */
export function useFirmwareUpdate(ext: UvPrinterExt) {
  const state = ref<State>(CHECKING);
  // Replaced as a whole, so a shallow ref is enough. A later check that finds nothing leaves the
  // old offer in place, and check relies on that.
  const found = shallowRef<FirmwareCheckResult>();
  const isStarting = ref(false);
  const lines = ref<string[]>([]);
  // Set by start and not cleared again, so it outlasts a retry. Until then the watcher ignores
  // reports, which may belong to an update that was begun elsewhere.
  let isStartedHere = false;

  const log = (text: string, level = 'info') => void lines.value.push(`${clockText()} [${level}] ${text}`);
  const logError = (text: string) => log(text, 'error');

  const status = computed(() => ext.deviceInfo.fmUpdateStatus);
  // Only an explicit false counts as being outside the LAN. While the value is undefined, start
  // goes ahead.
  const isInLan = computed(() => ext.deviceInfo.localConnected !== false);

  async function check(): Promise<void> {
    state.value = CHECKING;
    log('checkFirmwareHasUpdate 开始');
    try {
      const result = await ext.checkFirmwareHasUpdate();
      const { shouldUpdate, latestVersion } = result ?? {};
      log(`checkFirmwareHasUpdate 返回: ${JSON.stringify(result ? { shouldUpdate, latestVersion } : null)}`);
      if (result && shouldUpdate) {
        found.value = result;
        state.value = AVAILABLE;
      } else if (isStartedHere && found.value) {
        // An update was offered before and start was called, so finding none now is taken as
        // success, even if no report of it came in.
        log('重试时发现不需要更新 → 可能设备已升级成功');
        state.value = SUCCEEDED;
      } else state.value = UP_TO_DATE;
    } catch (error) {
      logError(`checkFirmwareHasUpdate 异常: ${failureText(error)}`);
      state.value = UP_TO_DATE;
    }
  }

  async function start(): Promise<void> {
    if (!ext.connected) return logError('设备未连接，无法升级');
    if (!isInLan.value) return logError('仅局域网连接支持固件升级');
    isStarting.value = true;
    log('startFirmwareUpdate 调用');
    // Has to come before the call: reports may arrive while it is pending, and the watcher would
    // drop them.
    isStartedHere = true;
    try {
      await ext.startFirmwareUpdate();
      // The update may have ended meanwhile.
      if (state.value === AVAILABLE) state.value = UPGRADING;
    } catch (error) {
      logError(`startFirmwareUpdate 异常: ${failureText(error)}`);
      state.value = FAILED;
    }
    isStarting.value = false;
  }

  function retry(): Promise<void> {
    log('点击重试 → 重新 checkFirmwareHasUpdate');
    return check();
  }

  // Fires when the report is replaced by another object. The watcher isn't deep, so a field
  // changed inside the same object would go unnoticed.
  watch(status, (now) => {
    if (!now || !isStartedHere) return;
    const { step, progress, error } = now;
    log(`fmUpdateStatus -> step=${step}, progress=${progress}, error=${error}`);
    // A step that isn't in the table leaves the state as it is.
    state.value = stateOfStep[step] ?? state.value;
    if (step === 'success') log('升级成功 ✅');
    if (step === 'failed') logError(`升级失败: ${error}`);
  });
  watch(
    () => ext.connected,
    (isConnected) => {
      const isAtWork = state.value === UPGRADING || state.value === FAILED;
      if (isConnected || !isStartedHere || !isAtWork) return;
      log('设备断开连接（PV220 不立即失败，等待 fmUpdateStatus）');
    },
  );
  onMounted(() => {
    log('FirmwareUpdate 页面挂载');
    void check();
  });
  onUnmounted(() => log('FirmwareUpdate 页面卸载'));

  return {
    ...{ state, found, isStarting, isInLan, lines, start, retry },
    version: computed(() => ext.deviceInfo.version || '—'),
    changes: computed(() =>
      (found.value?.changeLog ?? [])
        .map(({ zh, en }) => zh || en)
        .filter(Boolean)
        .join('\n'),
    ),
    label: computed(() => labelOfStep[status.value?.step ?? ''] ?? '升级中'),
    percent: computed(() => (status.value ? percentOf(status.value) : 0)),
  };
}
