import { defineAsyncComponent } from 'vue';

// They come with their first opening.

export const DeviceSettings = defineAsyncComponent(() => import('./DeviceSettings.vue'));

/** For developers. */
export const FilmDebug = defineAsyncComponent(() => import('../debug/FilmDebug.vue'));
export { FilmDebug as Pv210Debug, FilmDebug as Pv230Debug };
