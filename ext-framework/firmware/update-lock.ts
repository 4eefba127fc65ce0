import { CommonError, raiseCommonError } from '../core/checks/common-error';

/**
 * Of a machine and what hangs on it, one is updated at a time: a machine that restarts with its new firmware would
 * cut off what an accessory burns. Each update takes the lock before it downloads anything.
 */
export class UpdateLock {
  private isTaken = false;

  /** `isElsewise` tells of updates that run without the lock. */
  constructor(private readonly isElsewise: () => boolean = () => false) {}

  get isHeld(): boolean {
    return this.isTaken || this.isElsewise();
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
