import type { InjectionKey } from 'vue';

/** Leaves the settings page. The host goes back only once, even if this is called several times. */
export const LEAVE_PAGE: InjectionKey<() => void> = Symbol('leave the settings page');
