import { type Component, createApp, h, reactive } from 'vue';
import './foundation/tokens.css';
import './foundation/base.css';
import { loadRest } from './foundation/load-later';
import { kitInstaller } from './installer';

/** The real clock, which a test may hold later. The benchmarks run without the test runner that could tell it. */
const { now } = Date;

// When the user sees a page, the whole kit is loaded.
await loadRest();

/** Mounts a component in an application with the kit, like a page of the host. */
export function mountForTest(component: Component, props: Record<string, unknown> = {}, slots?: unknown) {
  const container = document.createElement('div');
  document.body.append(container);
  const app = createApp({ render: () => h(component, props, slots as never) });
  app.use(kitInstaller).mount(container);
  // Vue ignores clicks in the same millisecond in which it adds the listeners. Only a test is that fast.
  for (const mountedAt = now(); now() === mountedAt; );
  return {
    container,
    find: <E extends HTMLElement = HTMLElement>(selector: string) => container.querySelector<E>(selector),
    unmount() {
      app.unmount();
      container.remove();
    },
  };
}

/** Mounts the component like a page with `v-model`. */
export function mountWithModel(component: object, props: Record<string, unknown>, slots?: unknown) {
  const state = reactive(props);
  state['onUpdate:modelValue'] = (value: unknown) => {
    state.modelValue = value;
  };
  return { state, ...mountForTest({ render: () => h(component, state, slots as never) }) };
}
