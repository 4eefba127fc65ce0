import type { AppContext, Component } from 'vue';
import { type MountedPopup, mountPopup } from '@/ui/foundation/mount-popup';

/**
 * Mounts a popup component on the page. It has to hide itself and then emit "close", after which it is removed when it has
 * faded out.
 */
export function mountToBody(
  appContext: AppContext | undefined,
  component: Component,
  props: object = {},
): Pick<MountedPopup, 'exposed'> {
  return mountPopup(component, { ...props }, { appContext: appContext ?? null, endsOn: 'close' });
}
