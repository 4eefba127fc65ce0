let zIndex = 2000;

/** Sets the base from which popups and floating boxes are stacked. */
export function setKitZIndex(value: number): void {
  zIndex = value;
}

/** The z-index of the uppermost layer. */
export function topZIndex(): number {
  return zIndex;
}

/** The z-index of the next layer: what opens later lies above. */
export function nextZIndex(): number {
  zIndex += 1;
  return zIndex;
}
