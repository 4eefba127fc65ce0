import { type InjectionKey, inject, onUnmounted, provide } from 'vue';

type ReadValue = () => unknown;

const FIELD: InjectionKey<{ read?: ReadValue }> = Symbol('field');

/** Called by a control, so that the field around it can read its value. */
export function useFieldValue(read: ReadValue): void {
  const field = inject(FIELD, null);
  if (!field || field.read) return;
  field.read = read;
  onUnmounted(() => {
    field.read = undefined;
  });
}

/** Called by the field. The result reads the value of the control inside, or the field's own if there is none. */
export function provideField(ownValue: ReadValue): ReadValue {
  const field: { read?: ReadValue } = {};
  provide(FIELD, field);
  return () => (field.read ?? ownValue)();
}
