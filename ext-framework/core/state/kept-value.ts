import { isSameData } from '@/common/plain-data';
import type { KeyValueStorage } from '../../contract/app-context';

interface Owner {
  readonly storage: KeyValueStorage;
  readonly deviceInfo: { readonly snCode?: string };
}

/** A value that the phone stores for one machine. It is kept after a restart of the app. */
export class KeptValue<T> {
  constructor(
    private readonly ext: Owner,
    private readonly name: string,
    private readonly initial: T,
  ) {}

  /** Computed at each access, as the machine may report its serial number only later. */
  private get key(): string {
    return `${this.name}:${this.ext.deviceInfo.snCode ?? ''}`;
  }

  get value(): T {
    return this.ext.storage.get<T | null | undefined>(this.key) ?? this.initial;
  }
  set value(value: T) {
    if (!isSameData(value, this.value)) this.ext.storage.set(this.key, value ?? null);
  }
}
