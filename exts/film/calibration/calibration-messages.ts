/*
 * Builds the messages about a calibration for the native screens from the printer's reactive data.
 * The functions only read that data and return new objects; the caller supplies the session and
 * does the sending.
 */
import type { ExtMessagePayloads } from '@/ext-framework/contract/ext-messages';
import type { CalibratedPrinter } from './calibrated-printer';
import { type CalibErrorCode, CalibSubStatus } from './calibration-terms';

// What the native screens are told of a calibration.

type State = ExtMessagePayloads['ext:calibration:state'];
type Result = ExtMessagePayloads['ext:calibration:result'];
type Printer = Pick<CalibratedPrinter, 'instanceId' | 'reactiveData'>;

const errorCodeOf = ({ reactiveData }: Printer) =>
  (reactiveData.calibErrorCode ?? null) as CalibErrorCode | null;

export function calibrationState(ext: Printer, sessionId: string): State {
  // A part that has no status yet is reported as NONE, so the field is always a string.
  const status = (key: string) => String(ext.reactiveData[key] ?? CalibSubStatus.NONE);
  return {
    sessionId,
    instanceId: ext.instanceId,
    action: String(ext.reactiveData.calibAction ?? ''),
    camSubStatus: status('camSubStatus'),
    nozzSubStatus: status('nozzSubStatus'),
    headSubStatus: status('headSubStatus'),
    calibErrorCode: errorCodeOf(ext),
  };
}

export function calibrationResult(ext: Printer, sessionId: string, step: string, failed?: string): Result {
  const { instanceId, reactiveData } = ext;
  // Here 0 becomes null too, while calibrationState passes a 0 on.
  const errorCode = errorCodeOf(ext) || null;
  // A success leaves out the failed type, even if one was given.
  if (step === 'success') return { sessionId, instanceId, result: 'success', failedType: null, errorCode };
  // The given type goes first, then the current calibAction, then null.
  const failedType = failed ?? (reactiveData.calibAction as string | undefined) ?? null;
  return { sessionId, instanceId, result: 'fail', failedType, errorCode };
}

export const calibrationDismiss = ({ instanceId }: Printer, sessionId: string): Result => ({
  ...{ sessionId, instanceId },
  result: 'cancelled',
  failedType: null,
  errorCode: null,
});
