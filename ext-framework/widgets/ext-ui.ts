import { allowMultipleToast } from '@ovd/ui';
import { defineAsyncComponent } from 'vue';
import { ExtUiService } from './messages/ext-ui-service';
import { ExtNumberKeyboard } from './number-entry/ext-number-keyboard';

allowMultipleToast();

/** It comes with the first update. */
const FirmwareUpdateWizard = defineAsyncComponent(
  () => import('../firmware/wizard/FirmwareUpdateWizard.vue'),
);

/** How all extensions of this bundle speak to the user. */
export const extUi = new ExtUiService({ ExtNumberKeyboard, FirmwareUpdateWizard });
