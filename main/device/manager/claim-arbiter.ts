/**
 * Why a device is connected: the user has tapped it, something in the background asks for it, the app gets it back by itself,
 * or visits it without the user's notice.
 */
type ConnectReason = 'tap' | 'background' | 'return' | 'visit';

/** What one connect attempt may base its claim to the current device on. */
export interface ClaimTicket {
  reason: ConnectReason;
  /** Position among the user's taps; 0 for all others. */
  seq: number;
  /** The current instance when the attempt began, or when the user last tapped for it. */
  currentAtStart: string;
}

/** Decides whether a finished connect may take over the current device: the user's last tap wins. */
export class ClaimArbiter {
  private userSeq = 0;
  /** The newest tap that has got its machine: older ones have lost. */
  private servedSeq = 0;
  /** Taps whose user has been told that the device can't be reached: he goes on with the current one. */
  private readonly givenUp = new Set<number>();

  constructor(private readonly currentInstanceId: () => string) {}

  get lastTap(): number {
    return this.userSeq;
  }

  issue(reason: ConnectReason): ClaimTicket {
    return {
      reason,
      seq: reason === 'tap' ? ++this.userSeq : 0,
      currentAtStart: this.currentInstanceId(),
    };
  }

  /** The user has tapped again for an attempt that still runs. */
  renew(ticket: ClaimTicket): void {
    Object.assign(ticket, this.issue('tap'));
  }

  giveUp(tap: number): void {
    this.givenUp.add(tap);
  }

  noteClaim({ seq }: ClaimTicket): void {
    this.servedSeq = Math.max(this.servedSeq, seq);
  }

  canClaim({ reason, seq, currentAtStart }: ClaimTicket): boolean {
    const current = this.currentInstanceId();
    if (reason === 'background' || this.givenUp.has(seq)) return current === '';
    if (reason !== 'tap' || seq < this.servedSeq) return false;
    return seq === this.userSeq || current === currentAtStart;
  }
}
