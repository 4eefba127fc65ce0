import { isHeadTypeTransient } from '../heads';

const READS = 30;
const PAUSE_MS = 1000;

export interface HeadProbe {
  readHeadType(): Promise<unknown>;
  sleep(ms: number): Promise<unknown>;
  /** Another head was put in meanwhile. */
  isSuperseded(): boolean;
  log(...values: unknown[]): void;
  logError(...values: unknown[]): void;
}

/** Asks until the machine has found out which head was put in. */
export async function pollSettledHeadType(
  probe: HeadProbe,
): Promise<'superseded' | 'error' | 'settled' | 'exhausted'> {
  for (let read = 1; read <= READS; read++) {
    if (probe.isSuperseded()) return 'superseded';
    let type: unknown;
    try {
      type = await probe.readHeadType();
    } catch (error) {
      probe.logError('[head] not read', error);
      return 'error';
    }
    if (!isHeadTypeTransient(type)) {
      if (read > 1) probe.log('[head] recognised', { type, read });
      return 'settled';
    }
    await probe.sleep(PAUSE_MS);
  }
  probe.log('[head] not recognised within 30 s: the native side keeps the area before');
  return 'exhausted';
}
