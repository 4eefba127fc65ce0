/** By default, how long a finger has to rest before the tooltip is shown. */
export const DEFAULT_PRESS_MS = 1000;

/** Calls `onPress` when a finger has rested for long enough. `end` cancels that. */
export function pressTimer(onPress: () => void) {
  let timer: ReturnType<typeof setTimeout> | undefined;
  return {
    start(pressTime: number) {
      clearTimeout(timer);
      timer = setTimeout(onPress, pressTime || DEFAULT_PRESS_MS);
    },
    end() {
      clearTimeout(timer);
    },
  };
}
