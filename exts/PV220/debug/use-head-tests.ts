/*
 * Lets a page clean heads and inspect nozzles through the ext, and narrows the choice of heads to
 * what the printer's model has. Cleaning and inspection each keep the chosen values, a flag that
 * refuses a second start, and one line of text made from the answer or from the error. inspect and
 * cancel share their flags, so which of them writes the result depends on where the inspection was
 * begun.
 */
import { computed, ref } from 'vue';
import { failureText } from '@/common/failure-text';
import { headsOf } from '../care/guide-heads';
import type { UvPrinterExt } from '../device/uv-printer-ext';
import { type CleanKind, HeadSelector } from '../model/hardware';
import type { NozzlePlate } from '../model/nozzle-assets';

/**
 * Offered in full for two heads or more. Otherwise only HEAD1 is left, which is also where both
 * head refs start, so the initial choice fits either list.
 */
const headOptions = [
  { label: '全部', value: HeadSelector.ALL },
  { label: '打印头1', value: HeadSelector.HEAD1 },
  { label: '打印头2', value: HeadSelector.HEAD2 },
];

/** What can be chosen depends on the printer's heads. */
export const useHeadOptions = ({ deviceInfo }: UvPrinterExt) =>
  computed(() =>
    headsOf(deviceInfo.sku).length > 1
      ? headOptions
      : headOptions.filter(({ value }) => value === HeadSelector.HEAD1),
  );

/** Cleans heads as their users do. */
export function useCleaning(ext: UvPrinterExt) {
  const head = ref<HeadSelector>(HeadSelector.HEAD1);
  const running = ref<CleanKind>();
  const result = ref('');

  async function clean(action: CleanKind): Promise<void> {
    if (running.value) return;
    running.value = action;
    // Copied at the start, so the text names the head that was cleaned even if another one is
    // chosen meanwhile.
    const order = { action, head: head.value };
    const name = `（action=${action}, head=${order.head}）`;
    try {
      const answer = await ext.cleanPrintHead(order);
      result.value = answer.success ? `✅ 成功${name}` : `❌ 失败${name}reason = ${answer.reason}`;
    } catch (error) {
      result.value = `❌ 失败${name}reason = ${failureText(error)}`;
    }
    running.value = undefined;
  }

  return { head, running, result, clean };
}

/** Inspects nozzles as their users do. */
export function useInspection(ext: UvPrinterExt) {
  const head = ref<HeadSelector>(HeadSelector.HEAD1);
  const plate = ref<NozzlePlate>('big');
  const isRunning = ref(false);
  const isCancelling = ref(false);
  const result = ref('');

  async function inspect(): Promise<void> {
    if (isRunning.value) return;
    isRunning.value = true;
    const start = Date.now();
    const order = { head: head.value, plate: plate.value };
    const name = `head=${order.head}, plate=${order.plate}`;
    try {
      const { success, cancelled, reason } = await ext.nozzleInspection(order);
      if (success) result.value = `✅ 成功（${name}, 用时=${Date.now() - start}ms）`;
      else result.value = `${cancelled ? '⚠️ 已取消' : '❌ 失败'}（${name}）reason = ${reason}`;
    } catch (error) {
      result.value = `❌ 失败（${name}）reason = ${failureText(error)}`;
    }
    isRunning.value = false;
    // cancel returns early for an inspection begun here and leaves this flag set, so it has to be
    // cleared once the inspection ends.
    isCancelling.value = false;
  }

  /** Also for an inspection that was begun before the page was opened. */
  const canCancel = () => !isCancelling.value && (isRunning.value || ext.services.nozzle.isRunning());

  async function cancel(): Promise<void> {
    // Makes canCancel false while the request is under way. Nothing in here refuses a second call,
    // so callers have to ask canCancel first.
    isCancelling.value = true;
    try {
      await ext.cancelNozzleInspection();
      // An inspection that was begun here ends with its own result.
      if (isRunning.value) return;
    } catch (error) {
      ext.logError('[CleanNozzleDebug] cancelNozzleInspection error', error);
      result.value = `❌ 取消失败 reason = ${failureText(error)}`;
    }
    // Reached after an error, so that cancelling can be tried again, and for an inspection begun
    // elsewhere, where no inspect call is waiting to clear the flag.
    isCancelling.value = false;
  }

  return { head, plate, isRunning, isCancelling, result, inspect, canCancel, cancel };
}
