const KEY = 'remember';

export interface RememberedAccount {
  account: string;
  checked: boolean;
}

export function readRememberedAccount(): RememberedAccount {
  const stored = localStorage.getItem(KEY);
  return { account: '', checked: false, ...(stored ? JSON.parse(stored) : undefined) };
}

export function updateRememberedAccount(change: Partial<RememberedAccount>): void {
  localStorage.setItem(KEY, JSON.stringify({ ...readRememberedAccount(), ...change }));
}
