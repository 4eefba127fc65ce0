import { CalibrationFailure } from '../calibration/failures';
import type { InspectedPrinter, NozzleInspectionService } from '../inspection/nozzle-inspection';
import type { CleanKind, HeadSelector } from '../model/hardware';

export interface CleanOrder {
  action: CleanKind;
  head: HeadSelector;
  /** The cleaning is part of a larger run of the app. */
  internal?: boolean;
  /** The signal of that run. After its abort no cleaning begins. */
  signal?: AbortSignal;
  skipZReset?: boolean;
}

/** What the ink guide needs of a printer. */
export type GuidedPrinter = InspectedPrinter & {
  readonly services: { readonly nozzle: Pick<NozzleInspectionService, 'run' | 'abortByFirmware'> };
  cleanPrintHead(order: CleanOrder): Promise<{ success: boolean; reason?: string }>;
};

/** A long task of the guide. `onPhase` tells the native screens which phase begins. */
export interface GuideTask<Phase extends string> {
  ext: GuidedPrinter;
  signal: AbortSignal;
  onPhase(phase: Phase): void;
}

/** Fails with the reason that the cleaning gives for the user. */
export async function cleanForGuide(
  { ext, signal }: GuideTask<never>,
  order: Omit<CleanOrder, 'internal'>,
): Promise<void> {
  const { success, reason } = await ext.cleanPrintHead({ ...order, internal: true, signal });
  signal.throwIfAborted();
  if (!success) throw new CalibrationFailure(reason || 'UNKNOWN', 'the heads were not cleaned');
}
