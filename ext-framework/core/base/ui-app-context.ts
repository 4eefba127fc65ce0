import type { AppContext } from 'vue';

let current: AppContext | undefined;

/**
 * The host's application context, under which extensions mount their dialogs. There is one for all, and the last one that
 * was set counts.
 */
export const extAppContextHolder = {
  get appContext(): AppContext | undefined {
    return current;
  },
  setAppContext(context: AppContext | undefined): void {
    current = context;
  },
};
