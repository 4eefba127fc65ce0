/** How long a finger must rest before the tooltip shows, where nothing else is asked for. */
export const DEFAULT_PRESS_MS = 1000;

/** Calls `onPress` once a finger has rested; `end` takes back what has not come yet. */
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
