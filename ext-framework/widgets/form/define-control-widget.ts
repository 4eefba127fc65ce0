/*
 * Turns a `ControlRow` into a component that renders a label and a control. No props are declared,
 * so the whole description arrives in `attrs`. On each render the settings are filtered, the
 * displayed value is chosen, and the control's events are tied to the callbacks of the
 * description. For rows with `showsWish`, changes go through a debounced update, whose pending
 * value is displayed until it has ended.
 */
import { defineComponent, h, resolveComponent, shallowRef } from 'vue';
import { translate } from '../translate';
import type { ControlRow } from './control-rows';
import { controlSettings } from './control-settings';
import Label from './Label.vue';
import { useDebouncedUpdate } from './use-debounced-update';
import type { Choice, CommonWidgetProps } from './widget-props';

type Callback = (...args: unknown[]) => unknown;

/** Defines a row with a label and one control of the kit. It emits no events, but calls the callbacks of its description. */
export function defineControlWidget(name: string, row: ControlRow) {
  const { root, control, valueProp, events, defaults, controlClass, option, below } = row;
  const toValue = row.toValue ?? ((value: unknown) => value);

  return defineComponent({
    name,
    inheritAttrs: false,
    setup(_, { attrs }) {
      // Read once during setup. Later values from outside reach only rows without `keepsOwnValue`.
      const ownValue = shallowRef(attrs.value);
      // Looks the callback up at the time of the call, so a new description takes effect at once.
      // A missing callback is skipped.
      const call = (callback: string, ...args: unknown[]) =>
        (attrs[callback] as Callback | undefined)?.(...args);
      const wish = useDebouncedUpdate<unknown>(undefined, (value) => call('change', value));

      function ask(value: unknown) {
        // Must come before `update()`, which gets no argument.
        wish.valueRef.value = value;
        void wish.update();
      }

      function listeners() {
        // Builds Vue's listener names: `update:modelValue` becomes `onUpdate:modelValue`.
        const entries = Object.entries(events).map(([event, callback]) => [
          `on${event[0]!.toUpperCase()}${event.slice(1)}`,
          row.showsWish && callback === 'change' ? ask : (...args: unknown[]) => call(callback, ...args),
        ]);
        if (row.keepsOwnValue) {
          const follow = (value: unknown) => {
            ownValue.value = value;
          };
          entries.push([`onUpdate:${valueProp}`, follow]);
        }
        return Object.fromEntries(entries);
      }

      function renderControl() {
        const { labelProps, options } = attrs as CommonWidgetProps & { options?: Choice[] };
        const { value, ...settings } = controlSettings(attrs);
        // The options are rendered into the slot instead.
        if (option) delete settings.options;
        const isAsked = wish.running.value;
        // A pending choice comes first, then the row's own value, then that of the description.
        const shown = isAsked ? wish.valueRef.value : row.keepsOwnValue ? ownValue.value : value;
        // Later entries win: a description can override `defaults`, but not the value, the class
        // or the listeners.
        return h(
          resolveComponent(control),
          {
            'aria-label': labelProps?.title ? translate(String(labelProps.title)) : undefined,
            ...defaults,
            ...settings,
            'aria-busy': isAsked || undefined,
            [valueProp]: toValue(shown),
            class: controlClass?.(attrs),
            ...listeners(),
          },
          option ? { default: () => options?.map(option) } : undefined,
        );
      }

      return () => {
        const { labelProps } = attrs as CommonWidgetProps;
        if (below) {
          const label = labelProps?.title ? h(Label, labelProps) : undefined;
          return h('div', { class: root }, [label, h('div', { class: below }, [renderControl()])]);
        }
        // The control sits in a slot of the label, so without `labelProps` the row stays empty.
        const label = labelProps && h(Label, labelProps, { content: renderControl });
        return h('div', { class: root }, [label]);
      };
    },
  });
}
