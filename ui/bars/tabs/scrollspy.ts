import { useTimeoutFn } from '@vueuse/core';
import { listenOn } from '../../foundation/dom-events';

const JUMP_MS = 1000;

/** What scrolls the panels: an element around them, or the page. */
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

/** Lets the active title follow the panel that is in view. What it returns brings a panel into view. */
export function useScrollspy(options: {
  isOn: () => boolean;
  /** By the tabs' places; none for a tab without a title. */
  panels: () => (HTMLElement | null)[];
  /** How far below the scroller's edge the panels disappear under the titles. */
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
    // The last panel may be too short to reach the edge.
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
    // `scrollIntoView` would move the page around the scroller too.
    const { scroller, top } = scrollerOf(panel);
    scroller.scrollBy({ top: panel.getBoundingClientRect().top - top - options.edge(), behavior });
  };
}
