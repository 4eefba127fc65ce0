/** Counts who wants the page to take no taps; the body carries `className` while anybody does. */
export function createClickLock(className: string) {
  let holders = 0;
  const count = (change: number) => {
    holders = Math.max(0, holders + change);
    document.body.classList.toggle(className, holders > 0);
  };
  return { raise: () => count(1), lower: () => count(-1) };
}
