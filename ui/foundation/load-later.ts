import { type Component, defineAsyncComponent } from 'vue';
import { askPatiently } from '@/common/timing';

const waiting: (() => Promise<Component>)[] = [];

/** A component that the first page does without: its code comes behind that page. */
export function loadLater(name: string, load: () => Promise<Component>): Component {
  // Vue keeps the outcome of this loader, also a failure.
  const component = Object.assign(
    defineAsyncComponent(() => askPatiently(load)),
    { name },
  );
  // Once it has ended, the component renders at once, as any other.
  const { __asyncLoader: loadOwn = load } = component as { __asyncLoader?: typeof load };
  waiting.push(() => load().then(loadOwn));
  return component;
}

/**
 * Loads whatever still waits, one behind the other. Belongs behind the first page: a warning must not depend on
 * files that can't be had at its moment.
 */
export async function loadRest(): Promise<void> {
  for (const load of waiting.splice(0)) await load().catch(() => undefined);
}
