import type { PlainRecord } from '@/common/records';

const createState = () => ({
  /** Camera files that were fetched since the last change of the head, and what was in them. */
  fetched: new Map<string, string>(),
  /** The folder with all that the algorithm kit reads, once it is there for the cameras of the last connection. */
  prepared: new Set<string>(),
  lastProbedHead: '',
  head: undefined as { sn: string; record: PlainRecord; digest?: unknown } | undefined,
});

const states = new WeakMap<object, ReturnType<typeof createState>>();

/** What is known of the calibration of a machine: the head of another one reaches down less or further. */
export function calibrationOf(ext: object): ReturnType<typeof createState> {
  const state = states.get(ext) ?? createState();
  states.set(ext, state);
  return state;
}

/** For developers: the cameras count as calibrated. */
export const calibrationGate = { isOpen: false };

export function setCalibGateBypass(isOpen: boolean): void {
  calibrationGate.isOpen = isOpen;
}
