import type { Exposure } from '../../model/calibration-constants';
import type { UvPrinter } from '../../uv-printer';
import { isRunUnderWay } from '../sole-run';

/** What the printer had before a calibration tried others, and what it was told last. */
interface Trial {
  former: string;
  tried: string;
}

const TAG = '[pv220][init-calibration][exposure]';
const FIELD = 'cisLinearExposureDpi300';

const keyOf = ({ instanceId }: UvPrinter) => `trialExposure:${instanceId}`;
const trialOf = (ext: UvPrinter) => ext.storage.get<Trial | ''>(keyOf(ext), '') || undefined;
const note = (ext: UvPrinter, trial: Trial | '') => ext.storage.set(keyOf(ext), trial);

/** Belongs ahead of the first try: whatever ends the app or the link, the next connection gives the former one back. */
export function beginTrial(ext: UvPrinter, former: string): void {
  const open = trialOf(ext);
  note(ext, open?.tried === former ? open : { former, tried: former });
}

/** What was tried last stays. */
export const keepTrial = (ext: UvPrinter) => note(ext, '');

/** The power of the sensor's lights, as the printer keeps it: a text. */
export async function setExposure(ext: UvPrinter, exposure: Exposure | string): Promise<void> {
  const tried = typeof exposure === 'string' ? exposure : JSON.stringify(exposure);
  const trial = trialOf(ext);
  if (trial) note(ext, { ...trial, tried });
  await ext.setDeviceConfig({ [FIELD]: tried });
}

export async function endTrial(ext: UvPrinter): Promise<void> {
  const trial = trialOf(ext);
  if (!trial) return;
  try {
    await ext.setDeviceConfig({ [FIELD]: trial.former });
    note(ext, '');
  } catch (error) {
    ext.logError(`${TAG} the former exposure comes back with the next connection`, error);
  }
}

/** After a connection, when the last one was lost in the middle of a trial. */
export async function endAbandonedTrial(ext: UvPrinter): Promise<void> {
  const trial = trialOf(ext);
  if (!trial || isRunUnderWay(ext)) return;
  const current = (await ext.getDeviceConfig([FIELD]))?.[FIELD];
  if (current === undefined || isRunUnderWay(ext)) return;
  // Somebody else may have set it since.
  if (current === trial.tried) await endTrial(ext);
  else note(ext, '');
}
