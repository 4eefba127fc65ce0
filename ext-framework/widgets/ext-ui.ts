import { allowMultipleToast } from '@ovd/ui';
import { ExtUiService } from './messages/ext-ui-service';

allowMultipleToast();

/** How all extensions of this bundle speak to the user. */
export const extUi = new ExtUiService();
