const GAP = 8;
const TOP = 72;
/** The CSS variable for the top of the kit's toasts. */
const KIT_TOP = '--ovd-toast-position-top-distance';

/** Half the height of the very first toast. Later ones are placed as if they had the same height. */
let firstHalf = 0;

const toasts = () => [...document.querySelectorAll<HTMLElement>('.qz-toast')];
const halfOf = (toast?: HTMLElement) => (toast?.offsetHeight ?? 0) / 2;

/** Places the toasts below each other, and those of the kit below them. `top` is the centre of a toast. */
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

/** To be called when a toast has appeared or changed. */
export function layOutToasts(topDistance?: number): void {
  const column = toasts();
  firstHalf ||= halfOf(column[0]);
  place(column, (topDistance ?? TOP) + firstHalf);
}

/** To be called when a toast has left the page. */
export function restackToasts(): void {
  const column = toasts();
  place(column, TOP + halfOf(column[0]));
}
