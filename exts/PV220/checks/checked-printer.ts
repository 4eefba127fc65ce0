import type { PrintingPrinter } from '../queue/printing-parts';
import type { MotionResult } from '../uv-printer';

/** The printer as the checks before a print need it. */
export type CheckedPrinter = PrintingPrinter & {
  readonly deviceControl: {
    homeAllAxes(signal?: AbortSignal): Promise<MotionResult>;
  };
  readonly cisScanManager: {
    performBoardHeightMeasurementOnly(options: {
      processingMode?: string;
      meshSize?: number;
      signal: AbortSignal;
    }): Promise<unknown>;
    performHeightMeasurement(options: { signal: AbortSignal }): Promise<unknown>;
  };
  readonly services: {
    readonly headTemp: {
      /** Degrees Celsius. */
      getOverheatThresholdForCheck(): number | null;
    };
  };
};

interface PrintInfo {
  headType?: unknown;
  estimateTime?: unknown;
  totalPdFileSize?: unknown;
}

/** What the preparation has found out about the print. */
export const printInfoOf = ({ reactiveData }: Pick<CheckedPrinter, 'reactiveData'>): PrintInfo =>
  (reactiveData.printInfo ?? {}) as PrintInfo;

/** The number of the head that prints; 0 stands for both. */
export const headTypeOf = (ext: Pick<CheckedPrinter, 'reactiveData'>): number =>
  Number(printInfoOf(ext).headType ?? 0) || 0;

/** The tag with which the rules log what they have seen. */
export const PRECHECK_TAG = '[PV220_PROCESS_PRECHECK]';
