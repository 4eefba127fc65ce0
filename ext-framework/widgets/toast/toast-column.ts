const GAP = 8;
const TOP = 72;
/** Where the kit's toasts begin. */
const KIT_TOP = '--ovd-toast-position-top-distance';

/** Half of the first toast that was ever laid out: later first toasts hang at the same height. */
let firstHalf = 0;

const toasts = () => [...document.querySelectorAll<HTMLElement>('.qz-toast')];
const halfOf = (toast?: HTMLElement) => (toast?.offsetHeight ?? 0) / 2;

/** Toasts hang centred on their top value, one below the other, and the kit's below them. */
function place(column: HTMLElement[], firstCentre: number): void {
  let bottom = 0;
  column.forEach((toast, index) => {
    const centre = index === 0 ? firstCentre : bottom + GAP + halfOf(toast);
    toast.style.setProperty('top', `${centre}px`, 'important');
    bottom = centre + halfOf(toast);
  });
  if (column.length > 0) document.body.style.setProperty(KIT_TOP, `${bottom + GAP}px`);
  else document.body.style.removeProperty(KIT_TOP);
}

/** After a toast has appeared or changed. */
export function layOutToasts(topDistance?: number): void {
  const column = toasts();
  firstHalf ||= halfOf(column[0]);
  place(column, (topDistance ?? TOP) + firstHalf);
}

/** After a toast has left the page. */
export function restackToasts(): void {
  const column = toasts();
  place(column, TOP + halfOf(column[0]));
}
