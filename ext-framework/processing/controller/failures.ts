import type { ValueOf } from '@/common/value-set';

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
