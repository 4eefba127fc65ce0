import type { App, Directive } from 'vue';
import type { LazyOptions } from './lazy-options';
import { addToQueue, checkInQueue, type LazyElement, lazyOptions, removeFromQueue } from './lazy-queue';

/** `x-lazy`: loads the address when the element becomes visible. */
export const vLazy: Directive<LazyElement, string> = {
  mounted: (element, { value, arg }) => addToQueue(element, value, arg),
  updated(element, { value, oldValue, arg }) {
    if (value === oldValue && arg === element._lazy?.arg) checkInQueue(element);
    else addToQueue(element, value, arg);
  },
  unmounted: removeFromQueue,
};

/** The host installs this with the default settings of lazy loading. */
export const Lazyload = {
  install(app: App, options: Partial<LazyOptions> = {}): void {
    Object.assign(lazyOptions, options, { filter: options.filter });
    app.directive('x-lazy', vLazy);
  },
};
