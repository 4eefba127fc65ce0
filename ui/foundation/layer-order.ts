let zIndex = 2000;

/** Sets the base from which popups and floating boxes are stacked. */
export function setKitZIndex(value: number): void {
  zIndex = value;
}

/** The z-index of the top layer. */
export function topZIndex(): number {
  return zIndex;
}

/** The z-index for the next layer. Later layers are above earlier ones. */
export function nextZIndex(): number {
  zIndex += 1;
  return zIndex;
}
