import { type InjectionKey, inject, provide, watch } from 'vue';

/** Whether the popup around a component is shown, and those around it are. */
const POPUP_SHOWN: InjectionKey<() => boolean> = Symbol('ovd-popup-shown');

export function provideShown(isShown: () => boolean): void {
  const isOuterShown = inject(POPUP_SHOWN, () => true);
  provide(POPUP_SHOWN, () => isOuterShown() && isShown());
}

/** What a component has put elsewhere on the page goes with the popup that the component is in. */
export function closeWithPopup(close: () => void): void {
  const isShown = inject(POPUP_SHOWN, undefined);
  if (isShown) watch(isShown, (shown) => shown || close());
}
