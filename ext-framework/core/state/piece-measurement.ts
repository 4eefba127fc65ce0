import { hasPassed } from '@/common/timing';
import { KeptValue } from './kept-value';

/** After this time and a restart of the app, the measurement may belong to another piece. */
export const SAME_PIECE_MS = 600_000;

/** What a machine has measured of the piece that lies in it. Stored, as the app may be closed before the job is sent. */
export class PieceMeasurement<T extends { readonly at: number }> {
  private readonly kept: KeptValue<T | undefined>;
  /** Whether it was measured since the app was started. */
  isOfThisStart = false;

  constructor(ext: ConstructorParameters<typeof KeptValue>[0], name: string) {
    this.kept = new KeptValue<T | undefined>(ext, name, undefined);
  }

  get value(): T | undefined {
    const { value } = this.kept;
    return value && !this.isOfThisStart && hasPassed(SAME_PIECE_MS, value.at) ? undefined : value;
  }

  note(value: T): void {
    this.isOfThisStart = true;
    this.kept.value = value;
  }

  /** Adds what has become known since. */
  amend(change: Partial<T>): void {
    const { value } = this;
    if (value) this.kept.value = { ...value, ...change };
  }

  forget(): void {
    this.isOfThisStart = false;
    this.kept.value = undefined;
  }
}
