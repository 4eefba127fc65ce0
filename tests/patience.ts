/** Machines that run the tests may be busy: a time-out finds hangs, not slowness. In milliseconds. */
export const PATIENCE = 20_000;
