import { CommonError, raiseCommonError } from '../core/checks/common-error';

/**
 * Of a machine and what hangs on it, one is updated at a time: a machine that restarts with its new firmware would
 * cut off what an accessory burns. Each update takes the lock before it downloads anything.
 */
export class UpdateLock {
  private isTaken = false;

  /** `isElsewise` tells of updates that run without the lock, `isJobDue` of a job or a frame on its way to the machine. */
  constructor(
    private readonly isElsewise: () => boolean = () => false,
    private readonly isJobDue: () => boolean = () => false,
  ) {}

  get isHeld(): boolean {
    return this.isTaken || this.isElsewise();
  }

  /** For a new update, which the machine must not get together with a job. */
  begin(): () => void {
    if (this.isJobDue()) raiseCommonError(CommonError.BUSY);
    return this.take();
  }

  /** Fails with "COMMON_FIRMWARE_UPGRADING" while another update runs. The result gives the lock back. */
  take(): () => void {
    if (this.isHeld) raiseCommonError(CommonError.FIRMWARE_UPGRADING);
    this.isTaken = true;
    let isMine = true;
    return () => {
      if (isMine) this.isTaken = false;
      isMine = false;
    };
  }
}
