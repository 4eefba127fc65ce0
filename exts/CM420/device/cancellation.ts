import { waitAborted } from '@/ext-framework/core/reports/topic-waits';

export function throwIfCanceled(signal?: AbortSignal): void {
  if (signal?.aborted) throw waitAborted('operation');
}
