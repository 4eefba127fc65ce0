import { vi } from 'vitest';
import { type Component, createApp, h, reactive } from 'vue';
import './foundation/tokens.css';
import './foundation/base.css';
import { loadRest } from './foundation/load-later';
import { kitInstaller } from './installer';

// A page that the user sees has all of the kit.
await loadRest();

/** Puts a component on the page in an application with the kit, as a page of the host would. */
export function mountForTest(component: Component, props: Record<string, unknown> = {}, slots?: unknown) {
  const container = document.createElement('div');
  document.body.append(container);
  const app = createApp({ render: () => h(component, props, slots as never) });
  app.use(kitInstaller).mount(container);
  // Vue leaves out clicks of the millisecond in which it adds their listeners: no finger is that fast, but a test is.
  for (const mountedAt = vi.getRealSystemTime(); vi.getRealSystemTime() === mountedAt; );
  return {
    container,
    find: <E extends HTMLElement = HTMLElement>(selector: string) => container.querySelector<E>(selector),
    unmount() {
      app.unmount();
      container.remove();
    },
  };
}

/** The component as a page uses it: its model goes back into it. */
export function mountWithModel(component: object, props: Record<string, unknown>, slots?: unknown) {
  const state = reactive(props);
  state['onUpdate:modelValue'] = (value: unknown) => {
    state.modelValue = value;
  };
  return { state, ...mountForTest({ render: () => h(component, state, slots as never) }) };
}
