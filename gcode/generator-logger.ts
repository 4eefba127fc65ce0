const TAG = '[GCODE_GENERATOR]';
const timer = (label: string) => `${TAG} [TIME_USED] ${label} `;

/** Writes to the console only: the lines of one job would fill the phone's disk log. */
export const GeneratorLogger = {
  info: (...args: unknown[]) => console.info(TAG, ...args),
  error: (...args: unknown[]) => console.error(TAG, ...args),
  debug: (...args: unknown[]) => console.debug(TAG, ...args),
  time: (label: string) => console.time(timer(label)),
  timeEnd: (label: string) => console.timeEnd(timer(label)),
};
