/** Lets Enter and the space bar act as a tap (on `target`) where the element is no button of its own. */
export function clickOnKey(event: KeyboardEvent, target = event.currentTarget as HTMLElement): void {
  if (event.target !== event.currentTarget || (event.key !== 'Enter' && event.key !== ' ')) return;
  event.preventDefault();
  target.click();
}
