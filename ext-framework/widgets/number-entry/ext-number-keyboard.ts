import { defineAsyncComponent } from 'vue';
import { hostPage } from '../../contract/host-page';

/** The extensions' number keyboard. It comes with the first number that is asked for. */
export const ExtNumberKeyboard = hostPage.__APP_BUILD__
  ? defineAsyncComponent(() => import('./NumberKeyboardSheet.vue'))
  : defineAsyncComponent(() => import('./FloatingNumberKeyboard.vue'));
