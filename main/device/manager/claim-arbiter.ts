/**
 * Why a device is connected: the user has tapped it, something in the background needs it, the app reconnects it by itself,
 * or the app visits it unnoticed.
 */
type ConnectReason = 'tap' | 'background' | 'return' | 'visit';

/** Decides whether a connect attempt may make its device the current one. */
export interface ClaimTicket {
  reason: ConnectReason;
  /** Position among the user's taps; 0 for all others. */
  seq: number;
  /** The current instance when the attempt began, or when the user last tapped for it. */
  currentAtStart: string;
  /** The decision was made. The attempt may still wait for the cloud, but a later tap needs one of its own. */
  isUsed?: boolean;
}

/** Decides whether a finished connect may take over the current device: the user's last tap wins. */
export class ClaimArbiter {
  private userSeq = 0;
  /** The newest tap whose device became the current one. Older taps can't take over any more. */
  private servedSeq = 0;
  /**
   * Taps for which the user was told that the device can't be reached. He goes on with the current one, which a late success
   * must not replace.
   */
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

  /** The user has tapped the device again while the attempt still runs. */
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
