import { sleep } from '@/common/timing';

const INTERVAL_MS = 1000;
const ATTEMPTS = 5;

export interface AccessoryConnectionOptions {
  /** The address of the accessory. */
  mac?: string;
  fetchConnectedList(): Promise<readonly { id?: string }[]>;
  delay?: (ms: number) => Promise<unknown>;
  onAttemptError?(error: unknown): void;
}

/** Whether the accessory turns up in the list of connected ones after a connect command. */
export async function waitAccessoryConnected({
  mac,
  fetchConnectedList,
  delay = sleep,
  onAttemptError,
}: AccessoryConnectionOptions): Promise<boolean> {
  const wanted = normalMac(mac);
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    await delay(INTERVAL_MS);
    try {
      const list = await fetchConnectedList();
      if (wanted && list.some(({ id }) => normalMac(id) === wanted)) return true;
    } catch (error) {
      onAttemptError?.(error);
    }
  }
  return false;
}

function normalMac(mac = ''): string {
  return mac.trim().toUpperCase();
}
