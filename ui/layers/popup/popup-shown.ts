import { type InjectionKey, inject, provide, watch } from 'vue';

/** Whether the popup around a component is visible, including all popups around that. */
const POPUP_SHOWN: InjectionKey<() => boolean> = Symbol('ovd-popup-shown');

export function provideShown(isShown: () => boolean): void {
  const isOuterShown = inject(POPUP_SHOWN, () => true);
  provide(POPUP_SHOWN, () => isOuterShown() && isShown());
}

/** For parts that a component shows elsewhere on the page: closes them together with the popup in which the component is. */
export function closeWithPopup(close: () => void): void {
  const isShown = inject(POPUP_SHOWN, undefined);
  if (isShown) watch(isShown, (shown) => shown || close());
}
