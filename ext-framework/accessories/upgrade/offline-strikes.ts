/** After how many looks in a row without it an accessory counts as gone. A single time it may only be slow. */
const MOST = 2;

/** Tells whether an accessory that was there is gone while its firmware is written. */
export class OfflineStrikes {
  private wasPresent = false;
  private strikes = 0;

  constructor(private readonly log: (text: string) => void) {}

  /** To be called at each look; undefined when nothing is known. */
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

  /** The last look has not found it any more. */
  get isMissed(): boolean {
    return this.strikes > 0;
  }

  /** The accessory has shown in another way that it is there. */
  forgive(): void {
    this.strikes = 0;
  }
}
