import { pickFields } from '@/common/plain-data';
import { MaterialType } from '@/ext-framework/contract/planning';
import type { ProcessingType } from '@/ext-framework/contract/processing';
import type { ProcessingEntry, ProcessingParams } from '@/ext-framework/contract/project-data';
import { dropOfficial, overlay, POWER_RANGE, setCustomize, valuesInEffect } from './processing-entry';
import { type EntryRecommendationOptions, recommendForEntry, type TypeTable } from './recommendation';
import { restoreSpeed } from './speed';

/** The plan on which a display's values have been based so far. */
export interface FormerPlan extends EntryRecommendationOptions {
  /** The plan was made for another material, or for another model of machine. */
  isForeign: boolean;
}

/**
 * Puts the next plan's values over the ones in effect. If it contains no power or number of passes, the former plan's are
 * removed all the same: they may be far too strong for this material, machine or laser.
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

/** Which of the values in effect come from the former plan. If that plan is unknown, all official values may. */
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
  // The user may have changed the other values of the plan since.
  return names.filter((name) => plan[name] === own[name]);
}

function without(values: ProcessingParams, names: readonly string[]): ProcessingParams {
  // If the plan's power goes, its range goes too. If the new plan sets a power, the user's setting for the lightest grey
  // stays.
  const gone = names.includes('power') ? [...names, POWER_RANGE] : names;
  return pickFields(
    values,
    Object.keys(values).filter((name) => !gone.includes(name)),
  );
}

/**
 * For a material that has no plan for this machine. The values of a plan for another material or model are removed, as they
 * may be far too strong. The defaults that replace them are weak.
 */
export function leavePlan(
  table: TypeTable,
  type: ProcessingType,
  entry: ProcessingEntry,
  former: FormerPlan,
): void {
  const isLost = former.isForeign || entry.missingPlan || !table.defaults[type];
  if (entry.materialType === MaterialType.OFFICIAL && isLost) {
    const names = namesOfPlan(table, type, entry, former);
    setCustomize(entry, withDefaults(table, type, entry, names));
    entry.materialType = MaterialType.CUSTOMIZE;
    entry.missingPlan = names;
  }
  dropOfficial(entry);
}

/** The plan may be loaded late. The values that replaced it on another machine would be wrong for this one. */
export function returnToPlan(table: TypeTable, type: ProcessingType, entry: ProcessingEntry): void {
  if (!entry.missingPlan || entry.materialType !== MaterialType.CUSTOMIZE) return;
  restoreSpeed(entry);
  entry.parameter = { customize: withDefaults(table, type, entry, entry.missingPlan) };
  entry.materialType = MaterialType.OFFICIAL;
}

/**
 * Replaces the named values by the defaults. If the machine lacks the type, there are none, and the values stay. The chosen
 * laser also stays, as it doesn't depend on a plan.
 */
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
