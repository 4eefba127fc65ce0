import { type Component, defineAsyncComponent } from 'vue';

const waiting: (() => Promise<Component>)[] = [];

/** A component that the first page does without: its code comes behind that page. */
export function loadLater(name: string, load: () => Promise<Component>): Component {
  const component = Object.assign(defineAsyncComponent(load), { name });
  // Once this loader has ended, the component renders at once, as any other.
  waiting.push((component as { __asyncLoader?: () => Promise<Component> }).__asyncLoader ?? load);
  return component;
}

/**
 * Loads whatever still waits, one behind the other. Belongs behind the first page: a warning must not depend on
 * files that can't be had at its moment.
 */
export async function loadRest(): Promise<void> {
  for (const load of waiting.splice(0)) await load().catch(() => undefined);
}
