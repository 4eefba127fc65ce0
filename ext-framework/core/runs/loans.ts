import { isSameData } from '@/common/plain-data';
import { isRecord } from '@/common/records';
import type { KeyValueStorage } from '../../contract/app-context';
import { noteOwedAlarm } from '../../contract/owed-alarms';

/** What a run has changed in the machine: from what, to what, and when. */
export interface Loan {
  from: unknown;
  to: unknown;
  at: number;
  /** As long as the last change is not confirmed, the machine may still have one of these. */
  before?: unknown[];
  /** When an earlier change was sent that got no answer: it may still come, also behind the last one. */
  unansweredAt?: number;
  /** Nobody should be near the machine as it is. */
  isUrgent?: boolean;
}

interface Owner {
  readonly storage: KeyValueStorage;
  readonly deviceInfo: { readonly snCode?: string };
}

type Notes = Record<string, Loan>;

/** The loans of one machine. They lie on the phone, so that they outlast the page. */
export class Loans {
  /** Of phones that keep nothing. */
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

  /** The last change first: it is the first to be taken back. */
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
