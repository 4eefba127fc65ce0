import type { PlainRecord } from '@/common/records';

/**
 * What is known of the heads' calibration. It goes by a head's serial number, which is the same in every machine, so
 * all machines share it.
 */
export const calibrationState = {
  /** Camera files that were fetched since the last change of the head. */
  fetched: new Set<string>(),
  /** Folders with all that the algorithm kit reads, for the cameras that the machine had at its last connection. */
  prepared: new Set<string>(),
  lastProbedHead: '',
  head: undefined as { sn: string; record: PlainRecord } | undefined,
  /** For developers: the cameras count as calibrated. */
  isGateOpen: false,
};

export function setCalibGateBypass(isOpen: boolean): void {
  calibrationState.isGateOpen = isOpen;
}
