import { type Component, defineAsyncComponent } from 'vue';

/** A component that few pages show: its code comes with the first page that does. */
export function loadLater(name: string, load: () => Promise<Component>): Component {
  return Object.assign(defineAsyncComponent(load), { name });
}
