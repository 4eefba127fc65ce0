import type { KeyValueStorage } from '@/ext-framework/contract/app-context';
import type { BindDeviceRecord } from './bind-device';

const KEY = 'listedMachines';

interface Kept {
  userId?: string;
  machines: BindDeviceRecord[];
}

/**
 * The account's machines as the cloud has listed them last. A user who starts the app without internet, as in a machine's
 * own Wi-Fi, may have to stop one of them.
 */
export class KeptMachines {
  constructor(
    private readonly storage: () => Pick<KeyValueStorage, 'get' | 'set'>,
    private readonly getUserId: () => string | undefined,
  ) {}

  read(): BindDeviceRecord[] {
    const { userId, machines } = this.stored;
    return userId && userId === this.getUserId() ? machines : [];
  }

  /** Stores only what is needed to find and connect the machines. */
  write(devices: readonly BindDeviceRecord[]): void {
    const machines = devices.map(({ id, sn, deviceCode, deviceName, domain, firmwareVersion, wifi }) => {
      return { id, sn, deviceCode, deviceName, domain, firmwareVersion, wifi };
    });
    const kept: Kept = { userId: this.getUserId(), machines };
    // The cloud sends the same list every few seconds.
    if (JSON.stringify(kept) !== JSON.stringify(this.stored)) this.storage().set(KEY, kept);
  }

  private get stored(): Kept {
    return this.storage().get<Kept>(KEY, { machines: [] });
  }
}
