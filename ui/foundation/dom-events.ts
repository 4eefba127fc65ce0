import { useEventListener } from '@vueuse/core';
import { type MaybeRefOrGetter, toValue } from 'vue';

export function stopEvent(event: Event, stopPropagation = false): void {
  if (event.cancelable) event.preventDefault();
  if (stopPropagation) event.stopPropagation();
}

/** Lets Enter and the space bar work like a tap (on `target`), for elements that are not real buttons. */
export function clickOnKey(event: KeyboardEvent, target = event.currentTarget as HTMLElement): void {
  if (event.target !== event.currentTarget || (event.key !== 'Enter' && event.key !== ' ')) return;
  event.preventDefault();
  target.click();
}

type Target = MaybeRefOrGetter<EventTarget | null | undefined>;

/** Listens on `target`, by default the window, for as long as the component exists. */
export function listenOn<E extends Event = Event>(
  type: string,
  listener: (event: E) => void,
  { target = window, ...options }: AddEventListenerOptions & { target?: Target } = {},
): void {
  useEventListener(target, type, listener as (event: Event) => void, options);
}

/** Calls `handler` for every such event outside of all the elements. */
export function useOutsideClick(
  elements: MaybeRefOrGetter<Element | null | undefined>[],
  handler: (event: Event) => void,
  { eventName = 'click' } = {},
): void {
  listenOn(
    eventName,
    (event) => {
      const inside = elements.some((element) => toValue(element)?.contains(event.target as Node));
      if (!inside) handler(event);
    },
    { target: document, passive: true },
  );
}
