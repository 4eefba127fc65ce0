/*
 * Ties size observation to the life of a Vue component: it starts or moves when the element ref
 * changes and ends before unmounting. The returned functions let the caller pause and resume it.
 */
import { onBeforeUnmount, onMounted, type Ref, watch } from 'vue';

type OnResize = (entries: readonly ResizeObserverEntry[]) => void;

/**
 * Calls back when the element's size changes. With `fallback`, old browsers without a `ResizeObserver` use the size of the
 * window.
 */
export function observeElementSize(
  element: Readonly<Ref<HTMLElement | undefined>>,
  callback: OnResize,
  { immediate = false, fallback = false } = {},
) {
  const isSupported = typeof ResizeObserver !== 'undefined';
  const isUsingFallback = !isSupported && fallback;
  const observer = isSupported ? new ResizeObserver(callback) : undefined;
  // A window event has no entries, so the callback must be able to measure the element itself.
  const onWindowResize = () => callback([]);

  function observe(): void {
    if (element.value) observer?.observe(element.value);
    if (isUsingFallback) window.addEventListener('resize', onWindowResize);
  }
  function disconnect(): void {
    observer?.disconnect();
    if (isUsingFallback) window.removeEventListener('resize', onWindowResize);
  }
  function unobserve(): void {
    if (element.value) observer?.unobserve(element.value);
  }

  watch(
    element,
    () => {
      // Without this the previous element would stay observed after the ref moves to another.
      disconnect();
      observe();
    },
    { flush: 'post' },
  );
  onMounted(() => immediate && element.value && callback([]));
  onBeforeUnmount(disconnect);

  return { observe, unobserve, disconnect, isSupported, isUsingFallback };
}
