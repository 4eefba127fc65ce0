import { useDebounceFn } from '@vueuse/core';
import { type Ref, ref } from 'vue';

interface DebouncedUpdate<T> {
  /** The value that the widget shows. */
  valueRef: Ref<T>;
  /** The device has not answered yet. Of the values that are entered meanwhile, it gets the last one. */
  running: Ref<boolean>;
  update: (value?: T) => Promise<void>;
  debouncedFn: (value?: T) => unknown;
}

/**
 * Sends what the user enters to the device, one value at a time. `onSettled` runs when the device has answered, or when that
 * has failed.
 */
export function useDebouncedUpdate<T>(
  initial: T,
  callback: ((value: T) => unknown) | undefined,
  wait = 300,
  onSettled?: () => void,
): DebouncedUpdate<T> {
  const valueRef = ref(initial) as Ref<T>;
  const running = ref(false);
  let next: { value: T } | undefined;

  async function update(...[value = valueRef.value]: [value?: T]): Promise<void> {
    if (typeof callback !== 'function') return;
    if (running.value) {
      next = { value };
      return;
    }
    const result = callback(value);
    if (!(result instanceof Promise)) return;
    running.value = true;
    try {
      await result;
    } catch (error) {
      console.error('a setting was not taken', error);
    } finally {
      running.value = false;
    }
    const newest = next;
    next = undefined;
    if (newest) return update(newest.value);
    onSettled?.();
  }

  return { valueRef, running, update, debouncedFn: useDebounceFn(update, wait) };
}
