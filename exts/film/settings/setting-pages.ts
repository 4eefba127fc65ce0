import { defineAsyncComponent } from 'vue';

// Loaded when they are first opened.

export const DeviceSettings = defineAsyncComponent(() => import('./DeviceSettings.vue'));

/** For developers. */
export const FilmDebug = defineAsyncComponent(() => import('../debug/FilmDebug.vue'));
export { FilmDebug as Pv210Debug, FilmDebug as Pv230Debug };
