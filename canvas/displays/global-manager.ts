/** Settings of the whole page's canvases. */
export const globalManager = {
  /** Solid shapes may show filled in the laser view. */
  enableFill: true,
  config: {} as Record<string, unknown>,
};
