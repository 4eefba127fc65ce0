/*
 * Keeps the account name and the checkbox state of the sign-in form in localStorage. Unreadable or
 * wrongly typed data gives the defaults.
 */
import { isRecord } from '@/common/records';

const KEY = 'remember';

export interface RememberedAccount {
  account: string;
  checked: boolean;
}

function readStored(): Partial<Record<keyof RememberedAccount, unknown>> {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(KEY) ?? '{}');
    return isRecord(stored) ? stored : {};
  } catch {
    return {};
  }
}

export function readRememberedAccount(): RememberedAccount {
  const { account, checked } = readStored();
  return { account: typeof account === 'string' ? account : '', checked: checked === true };
}

export function updateRememberedAccount(change: Partial<RememberedAccount>): void {
  // Merging with the stored values lets a caller change one field and keep the other.
  localStorage.setItem(KEY, JSON.stringify({ ...readRememberedAccount(), ...change }));
}
