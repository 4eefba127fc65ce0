/** The phone's keyboard would cover the fields of the calibrations. */
const LIFTED = '.calibrate-wrap';
const DESIGN_WIDTH = 375;
const DISTANCE = 285;

export function liftPage(isLifted: boolean): void {
  const page = document.querySelector<HTMLElement>(LIFTED);
  const distance = isLifted ? DISTANCE * (window.innerWidth / DESIGN_WIDTH) : 0;
  if (page) page.style.transform = `translateY(${-distance}px)`;
}
