import { failureRecord } from '@/common/failure-text';
import { matchInstanceId } from '@/common/instance-id';
import { backoff } from '@/common/timing';
import { createLogger } from '@/main/bridge/logger';
import { CONNECT_BUDGET_MS, isBudgetTimeout, withBudget } from './budget';

const FIRST_DELAY = 2000;
const MAX_DELAY = 5000;
const MAX_ERROR_TEXT = 200;

const logger = createLogger('[自动重连]');

interface ReconnectTask {
  instanceId: string;
  /** `failCount` tells how many attempts have failed before this one. */
  attempt(failCount: number): Promise<void>;
  /** Whether a reconnect still makes sense; asked before every attempt. */
  guard(): boolean;
}

/** Repeats attempts to reconnect until one succeeds or nobody wants it any more, one at a time for each device. */
export class AutoReconnector {
  /** Attempts that wait for their time. */
  private readonly queued = new Map<string, ReturnType<typeof setTimeout>>();
  private readonly inFlight = new Set<string>();

  schedule(task: ReconnectTask): void {
    const { instanceId } = task;
    if (this.findKey(instanceId)) logger.log('已在进行中，跳过本次触发', { instanceId });
    else this.queue(task, 0, 0, '启动');
  }

  /** Cancels the attempts that wait, of one device or of all. One that runs goes on. */
  reset(instanceId?: string): void {
    for (const [key, timer] of [...this.queued]) {
      if (instanceId !== undefined && !matchInstanceId(key, instanceId)) continue;
      clearTimeout(timer);
      this.queued.delete(key);
    }
  }

  private findKey(instanceId: string): string | undefined {
    return [...this.queued.keys(), ...this.inFlight].find((key) => matchInstanceId(key, instanceId));
  }

  private queue(task: ReconnectTask, failCount: number, delay: number, label: string): void {
    const { instanceId } = task;
    logger.log(`${label}，等待重试`, { instanceId, 延迟: `${delay}ms`, 下次: failCount + 1 });
    const timer = setTimeout(() => void this.run(task, failCount), delay);
    this.queued.set(instanceId, timer);
  }

  private async run(task: ReconnectTask, failCount: number): Promise<void> {
    const { instanceId, attempt, guard } = task;
    this.queued.delete(instanceId);
    if (!guard()) {
      logger.log('守卫判定无需继续，停止本实例重连', { instanceId });
      return;
    }
    logger.log('尝试', { instanceId, 次数: failCount + 1 });
    this.inFlight.add(instanceId);
    try {
      const limitText = `[重连] 单轮超过 ${CONNECT_BUDGET_MS}ms 兜底预算`;
      await withBudget(() => attempt(failCount), CONNECT_BUDGET_MS, limitText);
      logger.log('成功', { instanceId });
    } catch (error) {
      this.onFailed(task, failCount + 1, error);
    } finally {
      this.inFlight.delete(instanceId);
    }
  }

  private onFailed(task: ReconnectTask, failCount: number, error: unknown): void {
    const { instanceId, guard } = task;
    const isTimeout = isBudgetTimeout(error);
    const detail = { instanceId, 原因: failureRecord(error).slice(0, MAX_ERROR_TEXT) };
    if (isTimeout) logger.warn('本轮超时（链路疑似挂死），按失败处理', detail);
    if (!guard()) {
      logger.log('守卫判定无需重连，停止', detail);
      return;
    }
    const delay = backoff(failCount, { base: FIRST_DELAY, cap: MAX_DELAY });
    this.queue(task, failCount, delay, isTimeout ? '超时' : '失败');
  }
}
