import { isRecord, type PlainRecord } from '@/common/records';
import type { SecureStorage } from '../../auth/secure-storage';

const FLAG_KEY = 'config_wifi_remember_password';
const PASSWORDS_KEY = 'config_wifi_last_password';

/** The Wi-Fi passwords that the user wants to keep. They are stored only in the phone's protected storage. */
export class RememberedPasswords {
  constructor(
    private readonly secureStorage: SecureStorage,
    private readonly storage: Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>,
  ) {}

  get isWanted(): boolean {
    return this.storage.getItem(FLAG_KEY) === 'true';
  }

  set isWanted(isWanted: boolean) {
    this.storage.setItem(FLAG_KEY, String(isWanted));
  }

  async find(wifiName: string): Promise<string | undefined> {
    const passwords = await this.read();
    const password = Object.hasOwn(passwords, wifiName) && passwords[wifiName];
    return typeof password === 'string' && password ? password : undefined;
  }

  /** Stores the password of a network, or deletes it if the user doesn't want it kept. */
  async update(wifiName: string, password: string): Promise<void> {
    const { [wifiName]: _, ...others } = await this.read();
    await this.write(this.isWanted && password ? { ...others, [wifiName]: password } : others);
  }

  private async read(): Promise<PlainRecord> {
    const kept = parse(await this.secureStorage.getItem(PASSWORDS_KEY));
    // Earlier versions stored the passwords unprotected, so they are moved.
    const open = this.storage.getItem(PASSWORDS_KEY);
    if (open === null) return kept;
    const moved = { ...parse(open), ...kept };
    await this.write(moved);
    this.storage.removeItem(PASSWORDS_KEY);
    return moved;
  }

  private async write(passwords: PlainRecord): Promise<void> {
    await this.secureStorage.setItem(PASSWORDS_KEY, JSON.stringify(passwords));
  }
}

function parse(text: unknown): PlainRecord {
  try {
    const passwords: unknown = JSON.parse(String(text));
    return isRecord(passwords) ? passwords : {};
  } catch {
    return {};
  }
}
