import type { ValueOf } from '@/common/value-set';

/** A firmware version cannot be judged yet, as the target version is still missing: polling for it is pointless. */
export class FirmwareVerifyDataMissingError extends Error {
  override readonly name = 'FirmwareVerifyDataMissingError';
  readonly isFirmwareVerifyDataMissing = true;
}

export function isVerifyDataMissing(error: unknown): boolean {
  return hasFlag(error, 'isFirmwareVerifyDataMissing');
}

/** The device did not answer the command that burns an uploaded firmware. */
export function isBurnAckMissing(error: unknown): boolean {
  return hasFlag(error, 'fmBurnAckMissing');
}

function hasFlag(error: unknown, name: string): boolean {
  return Boolean((error as Record<string, unknown> | null | undefined)?.[name]);
}

export const DistanceCheckFailure = {
  FOCAL_LENGTH_EMPTY: 'Focal length is empty',
  THICKNESS_EMPTY: 'Thickness is empty',
  CATCH_EMPTY: 'Catch data is empty',
} as const;
export type DistanceCheckFailure = ValueOf<typeof DistanceCheckFailure>;

/** A length that the processing mode needs is missing. */
export class DeviceDistanceCheckError extends Error {
  override readonly name = 'DeviceDistanceCheckError';

  constructor(readonly errorType: DistanceCheckFailure) {
    super(errorType);
  }
}

/** The action for which a job is checked. */
export const ProcessCheckKind = {
  Process: 'process',
  WalkBoarder: 'walkBoarder',
  ExportGCode: 'exportGCode',
} as const;
export type ProcessCheckKind = ValueOf<typeof ProcessCheckKind>;
