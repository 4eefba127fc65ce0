import { pickFields } from '@/common/plain-data';
import { MaterialType } from '@/ext-framework/contract/planning';
import type { ProcessingType } from '@/ext-framework/contract/processing';
import type { ProcessingEntry, ProcessingParams } from '@/ext-framework/contract/project-data';
import { dropOfficial, overlay, POWER_RANGE, setCustomize, valuesInEffect } from './processing-entry';
import { type EntryRecommendationOptions, recommendForEntry, type TypeTable } from './recommendation';
import { restoreSpeed } from './speed';

/** What a display was planned by until now. */
interface FormerPlan extends EntryRecommendationOptions {
  /** It was for another model of machine. */
  isForeign: boolean;
}

/**
 * The next plan above the values in effect. Where it leaves power and passes open, those of the former plan go all the same:
 * they may be far too strong for this material, machine or laser.
 */
export function officialValues(
  table: TypeTable,
  type: ProcessingType,
  entry: ProcessingEntry,
  former: EntryRecommendationOptions,
  next: ProcessingParams,
): ProcessingParams {
  const names = namesOfPlan(table, type, entry, former);
  const gone = ['power', 'repeat'].filter((name) => !(name in next) && names.includes(name));
  return overlay(table.defaults[type], without(valuesInEffect(entry), gone), next);
}

/** The values in effect that are the former plan's. Where nobody knows it any more, all official ones may be. */
function namesOfPlan(
  table: TypeTable,
  type: ProcessingType,
  entry: ProcessingEntry,
  former: EntryRecommendationOptions,
): string[] {
  if (entry.missingPlan) return entry.missingPlan;
  const own = valuesInEffect(entry);
  const { data: plan } = recommendForEntry(table, type, entry, former);
  const names = Object.keys(plan);
  if (entry.materialType === MaterialType.OFFICIAL) return names.length ? names : Object.keys(own);
  // The user may have changed others of its values since.
  return names.filter((name) => plan[name] === own[name]);
}

function without(values: ProcessingParams, names: readonly string[]): ProcessingParams {
  // Below a power that is told, the lightest grey stays as the user has set it.
  const gone = names.includes('power') ? [...names, POWER_RANGE] : names;
  return pickFields(
    values,
    Object.keys(values).filter((name) => !gone.includes(name)),
  );
}

/** The material has none for this machine. By one for another model a strong laser would burn as long as a weak one. */
export function leavePlan(
  table: TypeTable,
  type: ProcessingType,
  entry: ProcessingEntry,
  former: FormerPlan,
): void {
  if (entry.materialType === MaterialType.OFFICIAL && (former.isForeign || entry.missingPlan)) {
    const names = namesOfPlan(table, type, entry, former);
    setCustomize(entry, withDefaults(table, type, entry, names));
    entry.materialType = MaterialType.CUSTOMIZE;
    entry.missingPlan = names;
  }
  dropOfficial(entry);
}

/** The library may bring the plan late, and what stood in for it on another machine would be wrong for this one. */
export function returnToPlan(table: TypeTable, type: ProcessingType, entry: ProcessingEntry): void {
  if (!entry.missingPlan || entry.materialType !== MaterialType.CUSTOMIZE) return;
  restoreSpeed(entry);
  entry.parameter = { customize: withDefaults(table, type, entry, entry.missingPlan) };
  entry.materialType = MaterialType.OFFICIAL;
}

/** A machine without the type has nothing that could take their place. Which laser is at work, no plan decides. */
function withDefaults(
  { defaults }: TypeTable,
  type: ProcessingType,
  entry: ProcessingEntry,
  names: readonly string[],
): ProcessingParams {
  const values = valuesInEffect(entry);
  const gone = names.filter((name) => name !== 'laser' && defaults[type]);
  return overlay(defaults[type], without(values, gone));
}
