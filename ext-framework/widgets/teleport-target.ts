/** The place in the page that a popup asks for, or the page itself while there is no such place. */
export function teleportTarget(selector?: string): string {
  return selector && document.querySelector(selector) ? selector : 'body';
}
