/** A page that rolls tells of it more often. */
const SCROLL_PAUSE_MS = 100;

/** A finger that stops the page, which rolls on after a swipe, taps nothing, wherever it lands. */
export function watchRollingPage() {
  let last: { scroller: Node; at: number } | undefined;
  return {
    /** Of all scroll events of the document. */
    onScroll({ target, timeStamp }: Event): void {
      last = { scroller: target as Node, at: timeStamp };
    },
    isStoppedBy({ target, timeStamp }: Event): boolean {
      return !!last && timeStamp - last.at < SCROLL_PAUSE_MS && last.scroller.contains(target as Node);
    },
  };
}
