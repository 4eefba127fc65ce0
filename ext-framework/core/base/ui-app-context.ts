import type { AppContext } from 'vue';

let current: AppContext | undefined;

/** The host's application context, under which extensions mount dialogs: one for all, the last one counts. */
export const extAppContextHolder = {
  get appContext(): AppContext | undefined {
    return current;
  },
  setAppContext(context: AppContext | undefined): void {
    current = context;
  },
};
