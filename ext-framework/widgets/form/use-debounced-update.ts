import { useDebounceFn } from '@vueuse/core';
import { type Ref, ref } from 'vue';

interface DebouncedUpdate<T> {
  /** What the widget shows. */
  valueRef: Ref<T>;
  /** A promise that the callback returned is pending; further calls are dropped. */
  running: Ref<boolean>;
  update: (value?: T) => Promise<void>;
  debouncedFn: (value?: T) => unknown;
}

/**
 * Hands what the user enters to the device, one value at a time. `onSettled` runs once the device has answered,
 * or has failed to.
 */
export function useDebouncedUpdate<T>(
  initial: T,
  callback: ((value: T) => unknown) | undefined,
  wait = 300,
  onSettled?: () => void,
): DebouncedUpdate<T> {
  const valueRef = ref(initial) as Ref<T>;
  const running = ref(false);

  async function update(...[value = valueRef.value]: [value?: T]) {
    if (running.value || typeof callback !== 'function') return;
    const result = callback(value);
    if (!(result instanceof Promise)) return;
    running.value = true;
    try {
      await result;
    } catch (error) {
      console.error('a setting was not taken', error);
    } finally {
      running.value = false;
      onSettled?.();
    }
  }

  return { valueRef, running, update, debouncedFn: useDebounceFn(update, wait) };
}
