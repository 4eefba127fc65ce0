import { watch } from 'vue';
import type { DeviceExtBase } from '@/ext-framework/core/base/device-ext-base';

/** The hint that a job is done. It stays until the user closes it or the machine has its next job. */
export async function showJobDoneTip(ext: DeviceExtBase): Promise<void> {
  const { extUi } = await import('@/ext-framework/widgets/ext-ui');
  if (ext.isInProcessing) return;
  const toast = extUi.showToast({
    type: 'html',
    icon: 'info',
    msg: 'ipad.process.process_burned_tip_sablo_max',
    duration: 0,
    closeable: true,
  });
  const stop = watch(
    () => ext.isInProcessing,
    (isNext) => {
      if (!isNext) return;
      stop();
      toast.close();
    },
  );
}
