import { isRecord } from '@/common/records';
import type { KeyValueStorage } from '../../contract/app-context';

/** What a run has changed in the machine: from what, to what, and when. */
export interface Loan {
  from: unknown;
  to: unknown;
  at: number;
}

interface Owner {
  readonly storage: KeyValueStorage;
  readonly deviceInfo: { readonly snCode?: string };
}

/** The loans of one machine. They lie on the phone, so that they outlast the page. */
export class Loans {
  constructor(private readonly ext: Owner) {}

  private get key(): string {
    return `borrowed:${this.ext.deviceInfo.snCode ?? ''}`;
  }

  private get all(): Record<string, Loan> {
    const stored = this.ext.storage.get<unknown>(this.key, null);
    return isRecord(stored) ? (stored as Record<string, Loan>) : {};
  }

  get names(): string[] {
    return Object.keys(this.all);
  }

  find(name: string): Loan | undefined {
    const { all } = this;
    return Object.hasOwn(all, name) ? all[name] : undefined;
  }

  note(name: string, loan: Loan): void {
    this.ext.storage.set(this.key, { ...this.all, [name]: loan });
  }

  forget(name: string): void {
    const { [name]: gone, ...rest } = this.all;
    if (gone) this.ext.storage.set(this.key, rest);
  }
}
