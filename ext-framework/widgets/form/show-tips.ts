/*
 * Opens a kit dialog from a row's tips and ignores how the dialog ends.
 */
import { showDialog } from '@ovd/ui';
import { translate } from '../translate';
import type { LabelTips } from './widget-props';

/** Shows the explanation of a row. */
export function showTips({ click: _, ...tips }: LabelTips, title?: string): void {
  // `tips` is spread after the defaults, so its own title or button text wins, untranslated.
  showDialog({
    gauss: true,
    title: title || translate('ipad.dialog.tips'),
    confirmButtonText: translate('ipad.dialog.got_it'),
    ...tips,
    message: typeof tips.message === 'string' ? translate(tips.message) : tips.message,
  }).catch(() => undefined);
}
