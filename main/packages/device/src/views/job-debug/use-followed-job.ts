/*
 * Ties the current process manager to a component: its reports fill the returned refs, the history
 * and the log. A watcher binds the manager that is there at setup and rebinds whenever another
 * takes its place, while a timer polls the worked time separately. Call it during a component's
 * setup, because the cleanup is registered for the component being set up.
 */
import { onUnmounted, type Ref, ref, shallowRef, watch } from 'vue';
import { dump } from '@/ui/dev-kit/dump';
import { clockText, errorText } from '@/ui/dev-kit/use-call-log';
import type { DebugProcessManager } from './current-ext';
import { durationText, type HistoryEntry, historyEntry, type WatchedField } from './job-history';
import { type JobSnapshot, watchJob } from './job-watch';

const POLL_MS = 300;
export const NO_MANAGER = '错误: processManager 不可用';

interface FollowOptions {
  log(text: string): void;
  /** The fields whose changes the history records. */
  watched?: readonly WatchedField[];
  /** The text for a state in the log. */
  describe(state: JobSnapshot): string;
}

/** Follows the jobs of the current process manager, and logs everything that it reports. */
export function useFollowedJob(
  manager: Readonly<Ref<DebugProcessManager | undefined>>,
  { log, watched, describe }: FollowOptions,
) {
  // Shallow, so only replacing the whole state updates the view; a change inside the object goes
  // unnoticed.
  const snapshot = shallowRef<JobSnapshot>();
  const step = ref('-');
  /** `elapsedMs` comes from the last event, `workedMs` is the current time: the manager doesn't report every second. */
  const elapsedMs = ref(0);
  const workedMs = ref(0);
  const history = ref<HistoryEntry[]>([]);
  // The state of the last history entry, not simply the last state. Binding another manager leaves
  // it and the history alone, so the list runs on across managers.
  let baseline: JobSnapshot | undefined;
  let stopWatching: (() => void) | undefined;

  function onState(state: JobSnapshot) {
    snapshot.value = state;
    const entry = historyEntry(state, baseline, clockText(), watched);
    if (entry) {
      history.value.push(entry);
      baseline = state;
    }
    log(`[state] ${describe(state)}`);
  }

  function bind(next: DebugProcessManager | undefined) {
    // The old listeners have to go first, or the former manager would keep writing into the same
    // refs. The worked time isn't reset here, as the next poll corrects it.
    stopWatching?.();
    stopWatching = undefined;
    snapshot.value = undefined;
    step.value = '-';
    elapsedMs.value = 0;
    if (!next) return;
    // The listeners already run during this call, so the resets above must come before it;
    // afterwards they would wipe the first values. An error is logged and leaves the component
    // usable.
    try {
      stopWatching = watchJob(next, {
        state: onState,
        time(elapsed) {
          elapsedMs.value = elapsed;
          log(`[time] elapsed=${durationText(elapsed)}`);
        },
        step(value) {
          step.value = value;
          log(`[step] ${value}`);
        },
        progress: (percent) => log(`[progress] ${percent}%`),
      });
    } catch (error) {
      log(`绑定 processManager 失败: ${errorText(error)}`);
    }
  }

  watch(manager, bind, { immediate: true });
  const readTime = () => {
    // Falls back to 0 while there is no manager.
    workedMs.value = manager.value?.getProcessingState().elapsedTimeMs ?? 0;
  };
  const timer = setInterval(readTime, POLL_MS);
  onUnmounted(() => {
    stopWatching?.();
    clearInterval(timer);
  });

  return {
    snapshot,
    step,
    elapsedMs,
    workedMs,
    history,
    // Replaces only the shown state. The history and its baseline stay as they are, so a manual
    // refresh never adds a row.
    refresh() {
      if (!manager.value) return log(NO_MANAGER);
      snapshot.value = manager.value.getProcessingState();
      log(`手动刷新状态:\n${dump(snapshot.value)}`);
    },
    clearHistory() {
      history.value = [];
      // Taking the shown state as baseline keeps the cleared list empty until a watched field
      // changes. Without a shown state, the next one is recorded as an initial entry.
      baseline = snapshot.value;
    },
  };
}
