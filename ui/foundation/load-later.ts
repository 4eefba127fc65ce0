import { type Component, defineAsyncComponent } from 'vue';
import { askPatiently } from '@/common/timing';

const waiting: (() => Promise<Component>)[] = [];

/** A component that the first page doesn't need. Its code is loaded after that page. */
export function loadLater(name: string, load: () => Promise<Component>): Component {
  // Vue stores the result of this loader, even a failure. So it has to be patient.
  const component = Object.assign(
    defineAsyncComponent(() => askPatiently(load)),
    { name },
  );
  // When Vue's own loader has finished, the component is rendered without a delay.
  const { __asyncLoader: loadOwn = load } = component as { __asyncLoader?: typeof load };
  waiting.push(() => load().then(loadOwn));
  return component;
}

/**
 * Loads all components that still wait, one after the other. To be called after the first page: a warning must not depend on
 * files that may not be available when it is needed.
 */
export async function loadRest(): Promise<void> {
  for (const load of waiting.splice(0)) await load().catch(() => undefined);
}
