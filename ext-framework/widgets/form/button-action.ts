import { useDebounceFn } from '@vueuse/core';
import { onBeforeUnmount } from 'vue';
import { openLink } from '../open-link';
import type { ButtonOption } from './widget-props';

/** Taps within this time, in ms, count as one. */
const TAP_PAUSE = 300;

/** The action for taps on a button. Of several quick taps only the last one counts, and none after the page was left. */
export function useTap<Args extends unknown[]>(act: (...args: Args) => unknown): (...args: Args) => unknown {
  let isLeft = false;
  onBeforeUnmount(() => {
    isLeft = true;
  });
  return useDebounceFn((...args: Args) => (isLeft ? undefined : act(...args)), TAP_PAUSE);
}

/** Opens the button's page, or runs its action and shows that it is busy meanwhile. */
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
