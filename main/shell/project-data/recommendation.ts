import { pickFields } from '@/common/plain-data';
import { isRecord } from '@/common/records';
import type { ElementDefaults, Ext } from '@/ext-framework/contract/ext';
import { ImageType, type ProcessingType, type ProcessMode } from '@/ext-framework/contract/processing';
import type {
  DeviceFormValues,
  ProcessingEntry,
  ProcessingParams,
  ProcessingTypeEntry,
} from '@/ext-framework/contract/project-data';
import { valuesInEffect } from './processing-entry';
import { type PlanRecord, type PlansByType, PlanType } from './project-types';

const UV = 'uv';

/** The values that the project reads from the extension of the current device. */
export interface ExtensionValues {
  /** The model of the device. */
  id: string;
  defaultDeviceValues: Partial<Record<ProcessMode, DeviceFormValues>>;
  defaultElementValue?: ElementDefaults | (() => ElementDefaults);
  getSpeedScope?: Ext['getSpeedScope'];
  getProcessingTypes: Ext['getProcessingTypes'];
}

/** All processing types of the extension. Read only once for an operation on many displays. */
export interface TypeTable {
  /** The default parameters of each type. A type has no other parameters than these. */
  defaults: ElementDefaults;
  types: ProcessingTypeEntry[];
}

export function readTypeTable({ defaultElementValue = {}, getProcessingTypes }: ExtensionValues): TypeTable {
  const defaults = typeof defaultElementValue === 'function' ? defaultElementValue() : defaultElementValue;
  return { defaults, types: getProcessingTypes({}) };
}

export function imageTypeOf(displayType: string): ImageType {
  return displayType === ImageType.BITMAP ? ImageType.BITMAP : ImageType.VECTOR;
}

/** Filled displays get a type that fills, others one that draws lines, if the machine has one. */
export const typeForFill = (
  types: readonly ProcessingTypeEntry[],
  isFill: boolean,
): ProcessingTypeEntry | undefined => types.find((type) => type.isFill === isFill) ?? types[0];

export function defaultProcessingType(
  { getProcessingTypes }: ExtensionValues,
  mode: ProcessMode,
  imageType: ImageType,
  isFill: boolean,
): ProcessingType {
  const chosen = typeForFill(getProcessingTypes({ mode, imageType }), isFill);
  if (chosen) return chosen.value;
  if (imageType === ImageType.BITMAP) return 'BITMAP_ENGRAVING';
  // A machine that offers no type, such as a UV printer, ignores this. But the next machine may be a laser.
  return isFill ? 'FILL_VECTOR_ENGRAVING' : 'VECTOR_ENGRAVING';
}

/**
 * Corrects the light source of values from another machine. Next to an ultraviolet laser, the blue one is only used for
 * framing. Values for a red laser stay as they are.
 */
export function withOwnLaser(
  values: ProcessingParams,
  { processingLightSource: own = PlanType.BLUE }: ProcessingParams = {},
): ProcessingParams {
  const foreign = own === UV ? PlanType.BLUE : UV;
  return values.processingLightSource === foreign ? { ...values, processingLightSource: own } : values;
}

/**
 * The parameters that belong to the type. Null means undecided: in a plan, or in a set that was saved for displays with
 * different values.
 */
export function ownParameters(
  { defaults }: TypeTable,
  type: ProcessingType,
  values: ProcessingParams = {},
): ProcessingParams {
  const own = Object.entries(pickFields(values, Object.keys(defaults[type] ?? {})));
  const told = own.filter(([, value]) => value !== null && value !== undefined);
  return withOwnLaser(Object.fromEntries(told), defaults[type]);
}

export function planTypesOf({ types }: TypeTable, type: ProcessingType): readonly string[] {
  return types.find(({ value }) => value === type)?.planType ?? [];
}

export function defaultPlanType(table: TypeTable, type: ProcessingType): string {
  return planTypesOf(table, type)[0] ?? PlanType.OFFICIAL;
}

/** An entry in the form that the extensions' plan filters expect. */
export function currentProcessing(entry: ProcessingEntry, mode: ProcessMode): ProcessingParams {
  const { materialType, planType } = entry;
  return { materialType, planType, mode, ...valuesInEffect(entry) };
}

/** Adds the laser that a plan is for, if its values don't contain it. The other laser may be far stronger. */
export function withLight(plan: ProcessingParams, planType = plan.planType): ProcessingParams {
  const isOfLaser = planType === PlanType.BLUE || planType === PlanType.RED;
  return isOfLaser ? { ...plan, processingLightSource: plan.processingLightSource ?? planType } : plan;
}

export interface RecommendationRequest {
  processingType: ProcessingType;
  processingData?: PlansByType;
  planType: string;
  filterPlanTypeData?: unknown;
}

export interface Recommendation {
  planType: string;
  /** Empty if the material has no plan for the type. */
  data: ProcessingParams;
}

/** The material's plan of the wanted type, or else its first one. If there are several, the one for the current laser. */
export function recommend(
  { types }: TypeTable,
  { processingType, processingData, planType, filterPlanTypeData }: RecommendationRequest,
): Recommendation {
  const listed: unknown = processingData?.[processingType];
  // Damaged plans are skipped. Otherwise this would fail halfway, and leave the last material's values.
  const all = Array.isArray(listed) ? listed.filter((plan): plan is PlanRecord => isRecord(plan)) : [];
  const type = types.find(({ value }) => value === processingType);
  const plans = type?.filterPlanType?.(all, filterPlanTypeData) ?? all;
  const named = plans.filter((candidate) => candidate.planType === planType);
  const candidates = named.length > 0 ? named : plans;
  const { laser } = (filterPlanTypeData ?? {}) as ProcessingParams;
  const plan = candidates.find((candidate) => candidate.laser === laser) ?? candidates[0];
  return plan ? { planType: plan.planType as string, data: plan } : { planType, data: {} };
}

export interface EntryRecommendationOptions {
  processingData?: PlansByType;
  mode: ProcessMode;
  /** By default the entry's current plan type. */
  planType?: string;
  /** The laser that the entry is going to have. */
  laser?: unknown;
}

/** The recommendation for an entry, reduced to the parameters of its type. */
export function recommendForEntry(
  table: TypeTable,
  processingType: ProcessingType,
  entry: ProcessingEntry,
  { processingData, mode, planType, laser }: EntryRecommendationOptions,
): Recommendation {
  const processing = currentProcessing(entry, mode);
  const found = recommend(table, {
    processingType,
    processingData,
    planType: planType || entry.planType || defaultPlanType(table, processingType),
    filterPlanTypeData: laser === undefined ? processing : { ...processing, laser },
  });
  return { planType: found.planType, data: ownParameters(table, processingType, withLight(found.data)) };
}
