import { hostPage } from '../../contract/host-page';
import PadTipDialog from './PadTipDialog.vue';
import PhoneTipDialog from './PhoneTipDialog.vue';

/** A question or notice that is opened from code. */
export const TipDialog = hostPage.__APP_BUILD__ ? PhoneTipDialog : PadTipDialog;
