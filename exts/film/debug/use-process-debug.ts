import { computed, onScopeDispose, ref, shallowRef } from 'vue';
import type { MinimizedTaskState } from '@/ext-framework/contract/processing-state';
import type { MinimizedProcessManager } from '@/ext-framework/processing/process-manager/minimized-process-manager';
import { dump } from '@/ui/dev-kit/dump';
import { clockText, errorText, useCallLog } from '@/ui/dev-kit/use-call-log';
import type { FilmPrinter } from '../film-printer';
import type { FilmTaskRecord } from '../task-list/film-task';
import { shownPrintOf } from '../task-list/shown-print';
import { applySeededState, copyFixtureToCommon } from './fixture';
import { describeChange, formatDuration, type PageState, panelPageOf, toPageState } from './page-state';
import { usePrintQueue } from './use-print-queue';

const SWITCH_MS = 1500;
const overStages = ['finished', 'canceled', 'error'];
const activeStages = ['waitingStart', 'processing', 'cutting'];

export type DebuggedPrinter = FilmPrinter & { minimizedProcessManager: MinimizedProcessManager };

/** The process of a film printer, to follow and to drive by hand. */
export function useProcessDebug(ext: DebuggedPrinter) {
  const { processManager, minimizedProcessManager: minimized } = ext;
  const { lines, log, clear } = useCallLog();
  const queue = usePrintQueue(ext, log);
  const view = ref<'taskList' | 'controlPanel'>('taskList');
  const state = shallowRef<PageState>(toPageState(processManager.getProcessingState()));
  const minimizedStates = shallowRef<MinimizedTaskState[]>([]);
  const lastRestore = ref('');
  const changes = ref<string[]>([]);
  const fixtureFolder = ref(`${ext.basePath}/${ext.id.toLowerCase()}_task_fixtures`);
  let baseline: PageState | undefined;

  const isMinimized = computed(() =>
    minimizedStates.value.some(({ instanceId }) => instanceId === ext.instanceId),
  );
  const panelPage = computed(() =>
    panelPageOf(
      state.value.stage,
      isMinimized.value || Boolean(queue.current.value && !queue.isCurrentLocal.value),
    ),
  );
  const estimate = computed(() => {
    const { estimateTime = 0 } = (ext.reactiveData.printInfo ?? {}) as { estimateTime?: number };
    const seconds = state.value.estimatedTimeSec || estimateTime;
    return seconds > 0 ? formatDuration(seconds) : '—';
  });

  function refresh(): void {
    state.value = toPageState(processManager.getProcessingState());
    minimizedStates.value = minimized.getAllMinimizedStates();
  }

  function show(next: typeof view.value): void {
    if (next !== view.value) log(`[PV-FLOW] view ${view.value} → ${next}`);
    view.value = next;
  }

  function focus(task: FilmTaskRecord): void {
    ext.updateReactiveData('processingTaskDetail', task);
    refresh();
  }

  /** Switches to the view where something happens. */
  function follow({ stage, taskId }: PageState): void {
    const isOver = overStages.includes(stage);
    const next = queue.next.value;
    if (view.value === 'controlPanel') {
      if (!isOver || !next || next.id === taskId) return;
      log(`[auto-switch] 终态 ${stage}，队列有下一个本地任务 ${next.id}，准备切换`);
      // The printer may begin the next task before that, and the record from now would replace a newer one.
      setTimeout(() => shownPrintOf(ext).id === taskId && focus(next), SWITCH_MS);
    } else if (isMinimized.value) {
      if (!isOver) return;
      log(`[PV-FLOW] 任务列表终态 ${stage}，清除最小化状态（浮标消失）`);
      minimized.clearMinimized();
      refresh();
    } else if (taskId && activeStages.includes(stage)) {
      log(`[auto-switch] 本地任务进入 ${stage}，自动切换到控制面板`);
      show('controlPanel');
    }
  }

  const unfollow = [
    processManager.onStateChange((snapshot) => {
      const next = toPageState(snapshot);
      const change = describeChange(next, baseline);
      baseline = next;
      state.value = next;
      if (!change) return;
      changes.value.push(`[${clockText()}] ${change}`);
      follow(next);
    }),
    processManager.onTimeChange((elapsedMs) => log(`[time] ${formatDuration(elapsedMs / 1000)}`)),
    processManager.onStepChange((stage) => {
      log(`[step] ${stage}`);
      void queue.reload();
    }),
    processManager.onUploadProgressChange((percent) => log(`[upload] ${percent}%`)),
    minimized.onMinimizedStateChange((states) => {
      minimizedStates.value = states;
      log(`[minimized] count=${states.length}`);
    }),
  ];
  onScopeDispose(() => {
    for (const stop of unfollow) stop();
  });

  async function run(label: string, action: () => unknown): Promise<void> {
    log(`→ ${label}`);
    try {
      const result = await action();
      log(`← ${result === undefined ? '(void)' : dump(result)}`);
    } catch (error) {
      log(`✗ ${errorText(error)}`);
    }
    refresh();
  }

  const actions = {
    start: () => run('startProcess()', () => processManager.startProcess()),
    pause: () => run('pauseProcessing()', () => processManager.pauseProcessing()),
    cancel: (taskId?: string) =>
      run(`cancelProcessing(${taskId ?? ''})`, () => processManager.cancelProcessing(taskId)),
    startTask: (task: FilmTaskRecord) =>
      run(`startProcess(${task.id})`, () => {
        focus(task);
        return processManager.startProcess();
      }),
    open: (task: FilmTaskRecord) =>
      run(`navigateToPanel(${task.id})`, () => {
        if (isMinimized.value) minimized.restore();
        focus(task);
        show('controlPanel');
        return 'navigated';
      }),
    mark: (taskId?: string) =>
      run(taskId ? `setFocusTask(${taskId})` : 'clearFocusTask()', () =>
        ext.taskController.setFocusTask(taskId),
      ),
    /** From the page's canvas. */
    printDesign: () => run('createPVTask()', () => processManager.createPVTask()),
    copyFixture: () => run('copyFixtureToCommon()', () => copyFixtureToCommon(ext, fixtureFolder.value, log)),
    printFixture: () =>
      run('copyFixture + applySeededState + createPVTask(false)', async () => {
        await copyFixtureToCommon(ext, fixtureFolder.value, log);
        await applySeededState(ext, log);
        await processManager.createPVTask(false);
        return '完成';
      }),
    minimize: () =>
      run('minimize()', () => {
        const isDone = minimized.minimize();
        if (isDone) show('taskList');
        else log('提示: 失败多为当前非加工中（isProcessing=false）。');
        return isDone;
      }),
    restore: () =>
      run('restore()', () => {
        const restored = minimized.restore();
        lastRestore.value = restored ? dump(restored) : '';
        if (restored) show('controlPanel');
        else
          log('提示: 当前 instanceId 无最小化条目；可先执行 minimize，或 restoreFromDB 从 IndexedDB 拉回。');
        return restored ?? null;
      }),
    restoreFromDB: () =>
      run('MinimizedProcessManager.restoreFromDB()', () =>
        (minimized.constructor as typeof MinimizedProcessManager).restoreFromDB(),
      ),
    clearMinimized: () =>
      run('clearMinimized()', () => {
        minimized.clearMinimized();
        lastRestore.value = '';
      }),
    clearAllMinimized: () =>
      run('clearAllMinimized()', () => {
        minimized.clearAllMinimized();
        lastRestore.value = '';
      }),
    reload: () =>
      run('刷新快照', async () => {
        await queue.reload();
        return toPageState(processManager.getProcessingState());
      }),
    clearChanges() {
      changes.value = [];
    },
  };

  return {
    ...{
      view,
      state,
      panelPage,
      estimate,
      minimizedStates,
      isMinimized,
      lastRestore,
      changes,
      fixtureFolder,
    },
    ...{ lines, clear, show, queue, actions },
  };
}

export type ProcessDebug = ReturnType<typeof useProcessDebug>;
