import type { PlainRecord } from '@/common/records';

const createState = () => ({
  /** Camera files that were fetched since the last change of the head, and what was in them. */
  fetched: new Map<string, string>(),
  /**
   * The folder with all files that the algorithm kit reads, once they are complete for the cameras of the last connection.
   */
  prepared: new Set<string>(),
  lastProbedHead: '',
  head: undefined as { sn: string; record: PlainRecord; digest?: unknown } | undefined,
});

const states = new WeakMap<object, ReturnType<typeof createState>>();

/** What is known of a machine's calibration. It is kept by machine, as another one's head reaches less or further down. */
export function calibrationOf(ext: object): ReturnType<typeof createState> {
  const state = states.get(ext) ?? createState();
  states.set(ext, state);
  return state;
}

/** For developers: while it is open, the cameras count as calibrated. */
export const calibrationGate = { isOpen: false };

export function setCalibGateBypass(isOpen: boolean): void {
  calibrationGate.isOpen = isOpen;
}
