/*
 * Builds radios, checkboxes and radio buttons from one factory. Each instance looks for a group
 * under its key. With a group, the group's props decide whether it is checked, and a tap is handed
 * to the group; without one, its own `modelValue` decides and the new value is emitted. `Checker`
 * draws the result and calls `toggle` back.
 */
import { defineComponent, h, type PropType } from 'vue';
import { kitNamespace } from '../../foundation/naming';
import { type LinkKey, linkToParent } from '../../foundation/relations';
import Checker from './Checker.vue';
import { checkerProps } from './checker-props';
import { type ChoiceGroup, chosenNames } from './choice-group';

interface ChoiceKind {
  shortName: string;
  role: 'radio' | 'checkbox' | 'radio-button';
  groupKey: LinkKey<ChoiceGroup>;
}

/** Defines a radio, a checkbox or a radio button. They differ in their look, their role and their group. */
export function defineChoice({ shortName, role, groupKey }: ChoiceKind) {
  const { name, bem } = kitNamespace(shortName);
  return defineComponent({
    name,
    props: {
      ...checkerProps,
      /** Used without a group: whether a checkbox is checked, or the name of the chosen radio. */
      modelValue: null as unknown as PropType<unknown>,
    },
    emits: ['update:modelValue', 'change', 'click'],
    setup(props, { emit, slots }) {
      const { parent } = linkToParent(groupKey);

      const isChecked = () => {
        if (!parent) return role === 'checkbox' ? Boolean(props.modelValue) : props.modelValue === props.name;
        const { modelValue, multiSelect } = parent.props;
        return multiSelect ? chosenNames(modelValue).includes(props.name) : modelValue === props.name;
      };

      function toggle() {
        if (parent) {
          // The group settles the new value, so the choice itself emits neither an update nor a
          // change here.
          parent.updateValue(props.name);
          return;
        }
        // A checkbox flips its value, so undefined becomes true. The others emit their name, even
        // when they are already chosen.
        const value = role === 'checkbox' ? !props.modelValue : props.name;
        emit('update:modelValue', value);
        emit('change', value);
      }

      return () => {
        // `modelValue` is held back because `Checker` gets the outcome as `checked`.
        const { modelValue, ...checker } = props;
        // In a group that allows several choices, a radio is passed on as a checkbox, while a
        // radio button keeps its role.
        return h(
          Checker,
          {
            ...checker,
            bem,
            role: parent?.props.multiSelect && role === 'radio' ? 'checkbox' : role,
            parent,
            checked: isChecked(),
            onToggle: toggle,
            onClick: (event: MouseEvent) => emit('click', event),
          },
          slots,
        );
      };
    },
  });
}
