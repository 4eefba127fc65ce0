/*
 * Takes one complete background picture with the mode and mesh size chosen for the plate, and
 * keeps the outcome with the time it took. start claims the running slot that it shares with the
 * page's steps, so neither can begin during the other. capture then calls the service, refreshes
 * the page and converts the reply into a result.
 */
import { ref } from 'vue';
import { failureText } from '@/common/failure-text';
import type { UvPrinterExt } from '../device/uv-printer-ext';
import { DEFAULT_OUTPUT_PATH } from '../scan/config-manager';
import type { PlateChoice } from './plate-choice';
import { stopOnLeaving } from './run-move';
import type { Steps } from './use-steps';

export const FULL_FLOW_ID = 'fullFlow';

type FullResult =
  | { success: true; elapsedMs: number; outputPath: string }
  | { success: false; message: string; failedStep: typeof FULL_FLOW_ID };

/** Takes the picture of the plate as the user does. */
export function useFullCapture(
  ext: UvPrinterExt,
  { running }: Steps,
  plate: PlateChoice,
  refresh: () => Promise<unknown>,
) {
  const result = ref<FullResult>();
  const fail = (message: string): FullResult => ({ success: false, message, failedStep: FULL_FLOW_ID });

  async function capture(): Promise<FullResult> {
    const start = Date.now();
    const [processingMode, meshSize] = [plate.processingMode.value, plate.meshSize.value];
    const reply = await ext.services.capture.captureBackground({
      processingMode,
      ...(meshSize && { meshSize }),
    });
    // Measured before the refresh, so that the time covers the capture alone.
    const elapsedMs = Date.now() - start;
    await refresh();
    const { success, code, reason, localFilePath, blob } = reply;
    if (!success) return fail(`captureBackground 失败：code=${code} reason=${reason}`);
    const detail = localFilePath ? `path=${localFilePath}` : `${blob?.size}B`;
    const mode = plate.scanMode.value ?? '?';
    const outputPath = `${ext.cisScanResPath}/${DEFAULT_OUTPUT_PATH} (${detail}, mode=${mode})`;
    return { success, elapsedMs, outputPath };
  }

  async function start(): Promise<void> {
    if (running.value) return;
    running.value = FULL_FLOW_ID;
    result.value = undefined;
    // A rejection becomes a result here. Without the catch, the next line would be skipped, the
    // slot would stay taken and no other step could run.
    result.value = await capture().catch((error) => fail(failureText(error)));
    running.value = '';
  }

  stopOnLeaving(ext, () => running.value === FULL_FLOW_ID);
  return { result, start };
}
