import { isSameData } from '@/common/plain-data';
import { isRecord } from '@/common/records';
import type { KeyValueStorage } from '../../contract/app-context';
import { noteOwedAlarm } from '../../contract/owed-alarms';

/** A change that a run has made in the machine: the former value, the new one, and the time. */
export interface Loan {
  from: unknown;
  to: unknown;
  at: number;
  /** Values that the machine may still have while the last change is not confirmed. */
  before?: unknown[];
  /** When an earlier change was sent that got no answer. It may still arrive, even after the last one. */
  unansweredAt?: number;
  /** The machine is dangerous in this state. */
  isUrgent?: boolean;
}

interface Owner {
  readonly storage: KeyValueStorage;
  readonly deviceInfo: { readonly snCode?: string };
}

type Notes = Record<string, Loan>;

/**
 * The changes that runs have made in one machine. Stored on the phone, so that they can be undone after a restart of the
 * app.
 */
export class Loans {
  /** For phones that don't store anything. */
  private readonly unkept = new Map<string, Notes>();

  constructor(private readonly ext: Owner) {}

  private get key(): string {
    return `borrowed:${this.ext.deviceInfo.snCode ?? ''}`;
  }

  private get all(): Notes {
    const stored = this.ext.storage.get<unknown>(this.key, null);
    if (!isRecord(stored)) return this.unkept.get(this.key) ?? {};
    return Object.fromEntries(
      Object.entries(stored).filter(([, loan]) => isRecord(loan)),
    ) as unknown as Notes;
  }

  private set all(notes: Notes) {
    const { ext, key } = this;
    this.unkept.set(key, notes);
    ext.storage.set(key, notes);
    const isOff = ({ isUrgent, from, to }: Loan) => isUrgent && !isSameData(from, to);
    noteOwedAlarm(ext.storage, ext.deviceInfo.snCode ?? '', Object.values(notes).some(isOff));
  }

  /** The last change comes first, as it is undone first. */
  get names(): string[] {
    return Object.keys(this.all).reverse();
  }

  find(name: string): Loan | undefined {
    const { all } = this;
    return Object.hasOwn(all, name) ? all[name] : undefined;
  }

  note(name: string, loan: Loan): void {
    this.all = { ...this.all, [name]: loan };
  }

  forget(name: string): void {
    const { [name]: gone, ...rest } = this.all;
    if (gone) this.all = rest;
  }
}
