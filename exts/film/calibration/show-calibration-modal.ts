import { defineComponent, h, ref, watch } from 'vue';
import { extAppContextHolder } from '@/ext-framework/core/base/ui-app-context';
import { mountToBody } from '@/ext-framework/widgets/mount-to-body';
import CalibrationModal from './CalibrationModal.vue';
import type { CalibratedPrinter } from './calibrated-printer';

/** Closes the dialog when the printer's state says so. While it fades out, a new wish to show it doesn't bring it back. */
export function showCalibrationModal({ ext }: { ext: CalibratedPrinter }): void {
  const Shown = defineComponent({
    emits: ['close'],
    setup(_, { emit }) {
      const isShown = ref(true);
      watch(
        () => ext.reactiveData.calibrationModalVisible,
        (isWanted) => {
          if (!isWanted) isShown.value = false;
        },
        { immediate: true, flush: 'sync' },
      );
      return () => h(CalibrationModal, { ext, show: isShown.value, onClosed: () => emit('close') });
    },
  });
  mountToBody(extAppContextHolder.appContext, Shown);
}
