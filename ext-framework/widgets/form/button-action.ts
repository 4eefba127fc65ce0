import { openLink } from '../open-link';
import type { ButtonOption } from './widget-props';

/** Taps within this time, in ms, count as one. */
export const TAP_PAUSE = 300;

/** Opens the button's page, else runs its action and tells for how long it is busy. */
export async function runButton(
  { link, href, click }: ButtonOption,
  setBusy: (isBusy: boolean) => void,
): Promise<void> {
  if (link && href) {
    openLink(href);
    return;
  }
  if (!click) return;
  setBusy(true);
  try {
    await click();
  } catch (error) {
    console.error('the action of a button failed', error);
  } finally {
    setBusy(false);
  }
}
