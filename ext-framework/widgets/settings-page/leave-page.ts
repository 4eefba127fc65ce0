import type { InjectionKey } from 'vue';

/** Leaves the settings page. The host goes back once, whoever asks for it and how often. */
export const LEAVE_PAGE: InjectionKey<() => void> = Symbol('leave the settings page');
