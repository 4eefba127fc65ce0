/** What a machine answers when it is asked for its running status. */
export interface RunningStatus {
  curMode?: { mode?: string };
  /** The only field that a Sablo sends. */
  mode?: string;
  deviceBusyState?: { busyDescription?: string };
}

/** Whether the machine is installing firmware, by its list of reasons to be busy or by its mode. */
export function isFirmwareUpgradingState(busyDescription?: string | null, mode?: string): boolean {
  const reasons = (busyDescription ?? '').split(',').map((reason) => reason.trim());
  return reasons.includes('BUSY_UPGRADE') || mode === 'P_UPGRADE';
}
