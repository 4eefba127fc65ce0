import { hasPassed } from '@/common/timing';
import { KeptValue } from './kept-value';

/** What was measured longer ago, before the app was started anew, may be that of another piece. */
export const SAME_PIECE_MS = 600_000;

/** What a machine has measured of the piece that lies in it. The app may be closed before the job is sent. */
export class PieceMeasurement<T extends { readonly at: number }> {
  private readonly kept: KeptValue<T | undefined>;
  /** It was measured since the app was started. */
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

  /** What has become known of it since. */
  amend(change: Partial<T>): void {
    const { value } = this;
    if (value) this.kept.value = { ...value, ...change };
  }

  forget(): void {
    this.isOfThisStart = false;
    this.kept.value = undefined;
  }
}
