import { allowMultipleToast } from '@ovd/ui';
import { defineAsyncComponent } from 'vue';
import { ExtUiService } from './messages/ext-ui-service';
import { ExtNumberKeyboard } from './number-entry/ext-number-keyboard';

allowMultipleToast();

/** Loaded with the first update. */
const FirmwareUpdateWizard = defineAsyncComponent(
  () => import('../firmware/wizard/FirmwareUpdateWizard.vue'),
);

/** The messages to the user of all extensions in this bundle. */
export const extUi = new ExtUiService({ ExtNumberKeyboard, FirmwareUpdateWizard });
