import { defineAsyncComponent } from 'vue';
import { hostPage } from '../../contract/host-page';

/** The number keyboard of the extensions. Loaded when a number is first asked for. */
export const ExtNumberKeyboard = hostPage.__APP_BUILD__
  ? defineAsyncComponent(() => import('./NumberKeyboardSheet.vue'))
  : defineAsyncComponent(() => import('./FloatingNumberKeyboard.vue'));
