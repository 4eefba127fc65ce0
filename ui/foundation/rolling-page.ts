/** A scrolling page sends events more often than this. */
const SCROLL_PAUSE_MS = 100;

/** After a swipe the page may still be scrolling. A touch that stops it is no tap, whatever is under the finger. */
export function watchRollingPage() {
  let last: { scroller: Node; at: number } | undefined;
  return {
    /** To be called for all scroll events of the document. */
    onScroll({ target, timeStamp }: Event): void {
      last = { scroller: target as Node, at: timeStamp };
    },
    isStoppedBy({ target, timeStamp }: Event): boolean {
      return !!last && timeStamp - last.at < SCROLL_PAUSE_MS && last.scroller.contains(target as Node);
    },
  };
}
