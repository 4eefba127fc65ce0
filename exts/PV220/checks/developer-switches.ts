/** Switches by which developers leave out a check, or give it another limit. */
export type DeveloperSwitch =
  | 'IGNORE_DETECT_INK'
  | 'IGNORE_DETECT_LID'
  | 'IGNORE_DETECT_HEAD_TEMP_HIGH'
  | 'IGNORE_DETECT_HEAD_TEMP_LOW'
  | 'IGNORE_DETECT_WHITE_STIR_COOLDOWN'
  | 'IGNORE_OCCUPIED'
  | 'IGNORE_OCCUPIED_ACTIONS'
  | 'HEAD_TEMP_HIGH_THRESHOLD'
  | 'HEAD_COOLING_MAX_DURATION_SEC';

/** The stored value of a switch. Empty when the storage can't be read. */
export function readSwitch(name: DeveloperSwitch): string {
  try {
    return localStorage.getItem(name) ?? '';
  } catch {
    return '';
  }
}

export const isSwitchedOff = (name: DeveloperSwitch) => readSwitch(name) !== '';
