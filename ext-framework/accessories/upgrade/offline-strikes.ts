/** So often in a row an accessory is missing that is gone; once it may only be slow. */
const MOST = 2;

/** Whether an accessory that was there has gone while its firmware is written. */
export class OfflineStrikes {
  private wasPresent = false;
  private strikes = 0;

  constructor(private readonly log: (text: string) => void) {}

  /** Takes what is known at each look, which may be nothing. */
  isGone(isPresent: boolean | undefined): boolean {
    if (isPresent) {
      this.wasPresent = true;
      this.forgive();
    } else if (isPresent === false && this.wasPresent) {
      this.strikes++;
      this.log(`accessory offline strike ${this.strikes}/${MOST}`);
      return this.strikes >= MOST;
    }
    return false;
  }

  /** It has given another sign of life. */
  forgive(): void {
    this.strikes = 0;
  }
}
