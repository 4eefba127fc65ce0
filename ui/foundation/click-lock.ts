/** Blocks taps on the page for as long as at least one caller wants that. The body has the class `className` meanwhile. */
export function createClickLock(className: string) {
  let holders = 0;
  const count = (change: number) => {
    holders = Math.max(0, holders + change);
    document.body.classList.toggle(className, holders > 0);
  };
  return { raise: () => count(1), lower: () => count(-1) };
}
