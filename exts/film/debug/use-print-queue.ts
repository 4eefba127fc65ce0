/*
 * Follows the printer's queue and compares it with this phone's own tasks. `reload` runs at once
 * and then every two seconds to fill `local` and `deviceTasks`, while a subscription fills
 * `snapshot`. The other task values are computed from the two lists. Timer and subscription end
 * with the Vue scope, so this must be called inside one.
 */
import { computed, onScopeDispose, ref, shallowRef } from 'vue';
import { errorText } from '@/ui/dev-kit/use-call-log';
import type { FilmPrinter } from '../film-printer';
import type { FilmTaskRecord, LocalTaskListSnapshot } from '../task-list/film-task';
import { isAtPrinter } from '../task-list/reconcile';
import type { TaskListSnapshot } from '../task-list/task-snapshot';

const RELOAD_MS = 2000;

/** The printer's queue beside what this phone knows of its own tasks. */
export function usePrintQueue(ext: FilmPrinter, log: (text: string) => void) {
  // Shallow, because the lists are replaced whole; a change inside a list wouldn't update the
  // computed values.
  const local = shallowRef<LocalTaskListSnapshot>();
  const snapshot = shallowRef<TaskListSnapshot>();
  const deviceTasks = shallowRef<FilmTaskRecord[]>([]);
  const lastCounts = ref('');

  async function reload(): Promise<void> {
    try {
      const lists = await ext.taskController.getLocalTasks();
      // If the device doesn't answer, its list just becomes empty and the local tasks are still
      // shown.
      const answer = await ext.taskController.getDeviceAllTasks().catch(() => undefined);
      local.value = lists;
      deviceTasks.value = answer?.tasks ?? [];
      const { processingTasks, historyTasks } = lists;
      const counts = `加工中=${processingTasks.length} 历史=${historyTasks.length} 设备全量=${deviceTasks.value.length}`;
      // Logged only when a count has changed; otherwise the timer would add the same line every
      // two seconds.
      if (counts !== lastCounts.value) log(`[taskList] ${counts}`);
      lastCounts.value = counts;
    } catch (error) {
      log(`✗ getLocalTasks ${errorText(error)}`);
      // Clearing the local lists also empties `localIds` and sets `waitingCount` to 0, while the
      // device's last list stays.
      local.value = undefined;
    }
  }

  const timer = setInterval(() => void reload(), RELOAD_MS);
  const unfollow = ext.processingTaskBridge.onTaskListSnapshotChange((next) => {
    snapshot.value = next;
  });
  onScopeDispose(() => {
    clearInterval(timer);
    unfollow();
  });
  void reload();

  const localIds = computed(() => new Set(local.value?.processingTasks.map(({ id }) => id)));
  const current = computed(() => deviceTasks.value.find(isAtPrinter));
  const isCurrentLocal = computed(() => localIds.value.has(current.value?.id ?? ''));
  const next = computed(() => {
    // Searches only behind the task at the printer: if that is at index 1, the search starts at 2.
    // With none there it starts at 0. Tasks that aren't this phone's are passed over.
    const from = current.value ? deviceTasks.value.indexOf(current.value) + 1 : 0;
    return deviceTasks.value.slice(from).find(({ id }) => localIds.value.has(id));
  });
  const waitingCount = computed(
    () =>
      local.value?.processingTasks.filter(({ currentStatus }) => currentStatus === 'WAIT_PRINT').length ?? 0,
  );
  const deviceText = computed(() => {
    if (!current.value) return '设备空闲';
    return `设备加工中 · ${isCurrentLocal.value ? '本地任务' : '非本地任务'} ${current.value.id}`;
  });
  return {
    local,
    snapshot,
    deviceTasks,
    localIds,
    current,
    isCurrentLocal,
    next,
    waitingCount,
    deviceText,
    reload,
  };
}
