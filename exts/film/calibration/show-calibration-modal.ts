import { defineComponent, h, ref, watch } from 'vue';
import { extAppContextHolder } from '@/ext-framework/core/base/ui-app-context';
import { mountToBody } from '@/ext-framework/widgets/mount-to-body';
import CalibrationModal from './CalibrationModal.vue';
import type { CalibratedPrinter } from './calibrated-printer';

/** The dialog leaves when the printer's state says so. One that is fading does not come back. */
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
