import { isRecord } from '@/common/records';
import type { KeyValueStorage } from './app-context';

const KEY = 'owedAlarms';
/** A week. A machine that was not connected for so long may have been sold. */
const LONGEST_MS = 7 * 24 * 3_600_000;

/** When the alarm of each machine was noted, by serial number. */
function notesIn(storage: KeyValueStorage): Record<string, unknown> {
  const notes = storage.get<unknown>(KEY, {});
  return isRecord(notes) ? notes : {};
}

/**
 * Serial numbers of the machines whose alarm this phone has switched off, and not on again. Extensions note them, and the
 * host connects each of them until the alarm is on again.
 */
export function owedAlarms(storage: KeyValueStorage): string[] {
  const notes = notesIn(storage);
  return Object.keys(notes).filter((sn) => Date.now() - Number(notes[sn]) < LONGEST_MS);
}

export function noteOwedAlarm(storage: KeyValueStorage, sn: string, isOwed: boolean): void {
  if (!sn || owedAlarms(storage).includes(sn) === isOwed) return;
  const { [sn]: _, ...others } = notesIn(storage);
  storage.set(KEY, isOwed ? { ...others, [sn]: Date.now() } : others);
}
