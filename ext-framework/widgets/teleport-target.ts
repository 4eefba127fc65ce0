/** The element in which a popup should be placed. The page itself if there is no such element. */
export function teleportTarget(selector?: string): string {
  return selector && document.querySelector(selector) ? selector : 'body';
}
