/** Settings for all canvases of the page. */
export const globalManager = {
  /** Allows closed shapes to be shown filled in the laser view. */
  enableFill: true,
  config: {} as Record<string, unknown>,
};
