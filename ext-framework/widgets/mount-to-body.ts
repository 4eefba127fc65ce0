import type { AppContext, Component } from 'vue';
import { type MountedPopup, mountPopup } from '@/ui/foundation/mount-popup';

/**
 * Puts a popup component on the page. It hides itself and then emits "close", which takes it out of the page
 * once it has faded.
 */
export function mountToBody(
  appContext: AppContext | undefined,
  component: Component,
  props: object = {},
): Pick<MountedPopup, 'exposed'> {
  return mountPopup(component, { ...props }, { appContext: appContext ?? null, endsOn: 'close' });
}
