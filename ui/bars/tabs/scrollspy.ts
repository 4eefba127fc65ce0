import { useTimeoutFn } from '@vueuse/core';
import { listenOn } from '../../foundation/dom-events';

const JUMP_MS = 1000;

/** The element that scrolls the panels: one around them, or the page. */
function scrollerOf(panel: HTMLElement): { scroller: Element; top: number } {
  let element = panel.parentElement;
  while (element && element !== document.body) {
    if (/auto|scroll/.test(getComputedStyle(element).overflowY)) {
      return { scroller: element, top: element.getBoundingClientRect().top };
    }
    element = element.parentElement;
  }
  return { scroller: document.scrollingElement!, top: 0 };
}

/** Makes the title active whose panel is in view. Returns a function that scrolls to a panel. */
export function useScrollspy(options: {
  isOn: () => boolean;
  /** In the order of the tabs. Null for a tab without a title. */
  panels: () => (HTMLElement | null)[];
  /** The distance from the edge of the scroller at which the titles cover the panels. */
  edge: () => number;
  onSpy: (index: number) => void;
}) {
  const jump = useTimeoutFn(() => {}, JUMP_MS, { immediate: false });
  let inView = 0;

  function spy({ target }: Event): void {
    if (!options.isOn() || jump.isPending.value) return;
    const panels = options.panels();
    const first = panels.find((panel) => panel !== null);
    if (!first || !(target as Node).contains(first)) return;
    const { scroller, top } = scrollerOf(first);
    const edge = top + options.edge() + 1;
    const isAtEnd =
      scroller.scrollTop > 0 && scroller.scrollTop + scroller.clientHeight >= scroller.scrollHeight - 1;
    // The last panel may be too short to reach the edge, so it counts at the end of the page.
    const shown = panels.findLastIndex(
      (panel) => panel && (isAtEnd || panel.getBoundingClientRect().top <= edge),
    );
    inView = shown < 0 ? panels.indexOf(first) : shown;
    options.onSpy(inView);
  }
  listenOn('scroll', spy, { capture: true, passive: true });

  return function showPanel(index: number, behavior: ScrollBehavior): void {
    const panel = options.panels()[index];
    if (!options.isOn() || !panel || index === inView) return;
    inView = index;
    jump.start();
    // `scrollIntoView` would also scroll the page around the scroller.
    const { scroller, top } = scrollerOf(panel);
    scroller.scrollBy({ top: panel.getBoundingClientRect().top - top - options.edge(), behavior });
  };
}
