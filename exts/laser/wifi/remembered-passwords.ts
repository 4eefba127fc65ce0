/*
 * Keeps Wi-Fi passwords by network name, as one JSON object in the host's secure storage, and the
 * user's choice to remember them in localStorage. Reading and keeping don't look at that choice,
 * so callers have to ask for it themselves.
 */
import { isRecord } from '@/common/records';
import { hostPage } from '@/ext-framework/contract/host-page';
import { safeJsonParse } from '@/ext-framework/core/base/safe-json-parse';

const FLAG_KEY = 'ext_config_wifi_remember_password';
const PASSWORDS_KEY = 'ext_config_wifi_last_password';

export const isRemembering = () => localStorage.getItem(FLAG_KEY) === 'true';
export const setRemembering = (isOn: boolean) => localStorage.setItem(FLAG_KEY, String(isOn));

/** The passwords are kept in the phone's protected storage. Without that, nothing is remembered. */
async function readPasswords(): Promise<Map<string, unknown>> {
  const text = await hostPage.QoApi?.secureStorage?.getItem(PASSWORDS_KEY);
  const passwords = safeJsonParse(text);
  // Anything but a record counts as no passwords. In a Map, a network called "constructor" finds
  // nothing inherited, as it would in a plain object.
  return new Map(isRecord(passwords) ? Object.entries(passwords) : []);
}

export async function findPassword(network: string): Promise<string> {
  return String((await readPasswords()).get(network) ?? '');
}

/** Without a password, the stored one of the network is deleted. */
export async function keepPassword(network: string, password?: string): Promise<void> {
  const passwords = await readPasswords();
  // An empty password deletes too. If there was nothing to delete, the storage is not written.
  if (password) passwords.set(network, password);
  else if (!passwords.delete(network)) return;
  const text = JSON.stringify(Object.fromEntries(passwords));
  await hostPage.QoApi?.secureStorage?.setItem(PASSWORDS_KEY, text);
}
