import type { PrecheckNotes } from '../checks/precheck-notes';
import type { Processing } from '../job/processing';
import type { MotionResult, UvPrinter } from '../uv-printer';

/** What the printer has measured of what lies in it. In mm. */
export interface LiftHeight {
  is_detect?: boolean;
  /** Not 0 when the measurement can't be trusted. */
  detect_code?: number;
  z_coord?: number;
  y_position?: number;
  heightMeasureChoice?: unknown;
}

/** The printer as its queue and its prints need it. */
export interface PrintingPrinter extends UvPrinter {
  readonly precheck: PrecheckNotes;
  readonly processing: Processing;
  readonly deviceControl: {
    /** Counts the stops of the head. */
    stops: number;
    getLiftHeightData(): LiftHeight | undefined | null;
    clearLiftHeightData(): void;
    startHeating(headType?: number): Promise<unknown>;
  };
  readonly services: {
    readonly headTemp: {
      onTaskUpdated(): void;
      ensureCoolingStopped(reason: string): Promise<unknown>;
      /** Whether a paused print has to wait until its heads are cooler. */
      shouldBlockContinueFresh(): Promise<boolean>;
      markContinueAttempt(taskId: string): void;
    };
  };
  /** Creates the task after all checks, or fails with the check that refuses. */
  startPrintingCheck(type: string): Promise<unknown>;
  /** Ends what a check has the printer do, such as measuring a height. */
  cancelCisScan?(): Promise<unknown>;
  deviceCtrlStopMove?(): Promise<MotionResult>;
}
