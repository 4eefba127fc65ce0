/** What one connect attempt may base its claim to the current device on. */
export interface ClaimTicket {
  /** Position among the user's taps; 0 for an attempt that the user did not start. */
  seq: number;
  /** The current instance when the attempt began, or when the user last tapped for it. */
  currentAtStart: string;
  /** Never becomes the current device, not even where there is none. */
  isHidden?: boolean;
  /** For a device that the app gets back by itself: it has been left or not. */
  isReturn?: boolean;
}

/** Decides whether a finished connect may take over the current device: the user's last tap wins. */
export class ClaimArbiter {
  private userSeq = 0;
  /** The newest tap that has got its machine: older ones have lost. */
  private servedSeq = 0;

  constructor(private readonly currentInstanceId: () => string) {}

  issue(userInitiated: boolean): ClaimTicket {
    return { seq: userInitiated ? ++this.userSeq : 0, currentAtStart: this.currentInstanceId() };
  }

  /** For a connection that the user doesn't get to see. */
  issueHidden(): ClaimTicket {
    return { ...this.issue(false), isHidden: true };
  }

  /** The user has tapped again for an attempt that still runs. */
  renew(ticket: ClaimTicket): void {
    Object.assign(ticket, this.issue(true));
  }

  noteClaim({ seq }: ClaimTicket): void {
    this.servedSeq = Math.max(this.servedSeq, seq);
  }

  canClaim({ seq, currentAtStart, isHidden, isReturn }: ClaimTicket): boolean {
    if (isHidden || isReturn || (seq > 0 && seq < this.servedSeq)) return false;
    const current = this.currentInstanceId();
    return seq > 0 ? seq === this.userSeq || current === currentAtStart : current === '';
  }
}
