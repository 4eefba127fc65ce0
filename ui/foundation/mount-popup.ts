import { type AppContext, type Component, createVNode, defineComponent, h, render, shallowRef } from 'vue';

export interface MountPolicy {
  /** The application whose components, stores and texts the popup uses. */
  appContext: AppContext | null;
  /** The id of the container. A new popup with the same id replaces the former one. */
  containerId?: string;
  /** The event that closes the popup: `close`, or `update:show` (also `update:modelValue`) with false. */
  endsOn?: 'close' | 'hide';
  /** How long a closed popup stays in the page. With Infinity it stays until it is replaced. */
  removeAfter?: number;
}

export interface MountedPopup {
  /** What the component exposes. */
  readonly exposed: Record<string, unknown> | null;
  /** Lets a popup that ends on `hide` close as if it had done so by itself. */
  hide(): void;
  unmount(): void;
}

/**
 * Mounts a popup component on the page. If it has a property for its visibility (`show` or `modelValue`), that follows the
 * component's events, so that the closing transition is played before it is removed.
 */
export function mountPopup(
  component: Component,
  props: Record<string, unknown>,
  { appContext, containerId, endsOn = 'hide', removeAfter = 300 }: MountPolicy,
): MountedPopup {
  const container = document.createElement('div');
  const instance = shallowRef<Record<string, unknown> | null>(null);
  const visibility = shallowRef<Record<string, unknown>>({});

  function unmount() {
    render(null, container);
    container.remove();
  }

  function end() {
    if (removeAfter === 0) unmount();
    else if (removeAfter !== Number.POSITIVE_INFINITY) setTimeout(unmount, removeAfter);
  }

  function follow(name: 'show' | 'modelValue') {
    const event = `onUpdate:${name}`;
    const callerListener = props[event] as ((value: boolean) => void) | undefined;
    return {
      [event]: (value: boolean) => {
        visibility.value = { ...visibility.value, [name]: value };
        callerListener?.(value);
        if (endsOn === 'hide' && value === false) end();
      },
    };
  }

  const listeners: Record<string, unknown> = { ...follow('show'), ...follow('modelValue') };
  if (endsOn === 'close') {
    listeners.onClose = (...args: unknown[]) => {
      end();
      (props.onClose as ((...args: unknown[]) => void) | undefined)?.(...args);
    };
  }

  const Mounted = defineComponent(
    () => () => h(component, { ...props, ...visibility.value, ...listeners, ref: instance }),
  );
  if (containerId) {
    const former = document.getElementById(containerId);
    if (former) {
      render(null, former);
      former.remove();
    }
    container.id = containerId;
  }
  document.body.append(container);
  const vnode = createVNode(Mounted);
  vnode.appContext = appContext;
  render(vnode, container);

  return {
    get exposed() {
      return instance.value;
    },
    hide: () => (listeners['onUpdate:show'] as (show: boolean) => void)(false),
    unmount,
  };
}
