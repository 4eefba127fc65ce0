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

/** What the project takes from the extension of the current device. */
export interface ExtensionValues {
  /** The model of the device. */
  id: string;
  defaultDeviceValues: Partial<Record<ProcessMode, DeviceFormValues>>;
  defaultElementValue?: ElementDefaults | (() => ElementDefaults);
  getSpeedScope?: Ext['getSpeedScope'];
  getProcessingTypes: Ext['getProcessingTypes'];
}

/** Every processing type of the extension, asked for once in an operation on many displays. */
export interface TypeTable {
  /** The default parameters of a type; their names are all that the type has. */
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

/** Areas stay areas, and lines lines, where the machine can make them so. */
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
  // A machine that offers none, such as a UV printer, makes nothing of it. The next one may be a laser.
  return isFill ? 'FILL_VECTOR_ENGRAVING' : 'VECTOR_ENGRAVING';
}

/** Beside an ultraviolet laser the blue one only frames. What is for a red laser is burnt by the ultraviolet one as it is. */
export function withOwnLaser(
  values: ProcessingParams,
  { processingLightSource: own = PlanType.BLUE }: ProcessingParams = {},
): ProcessingParams {
  const foreign = own === UV ? PlanType.BLUE : UV;
  return values.processingLightSource === foreign ? { ...values, processingLightSource: own } : values;
}

/**
 * The parameters of a record that belong to the type. Null tells nothing: a plan may leave something open, as does a set
 * that was saved for displays with different values.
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

/** An entry as the plan filters of the extensions read it. */
export function currentProcessing(entry: ProcessingEntry, mode: ProcessMode): ProcessingParams {
  const { materialType, planType } = entry;
  return { materialType, planType, mode, ...valuesInEffect(entry) };
}

/** A plan is for one of the lasers, which it need not name among its values: the other one may be far stronger. */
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
  /** Empty when the material has no plan for the type. */
  data: ProcessingParams;
}

/** The material's plan of the asked type, or else its first one; of several that for the laser in use. */
export function recommend(
  { types }: TypeTable,
  { processingType, processingData, planType, filterPlanTypeData }: RecommendationRequest,
): Recommendation {
  const listed: unknown = processingData?.[processingType];
  // A damaged one would end the choice halfway, with the values of the material before.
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
  /** By default the entry's own. */
  planType?: string;
  /** The laser that the entry is about to get. */
  laser?: unknown;
}

/** The recommendation for an entry as it stands, reduced to the parameters of its type. */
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
