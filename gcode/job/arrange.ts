import { isSafePathPart } from '@/common/ids';
import { isRecord } from '@/common/records';
import { isArea } from './bounds';
import { withParts } from './component-parts';
import { cutInsideFirst } from './inside-first';
import type { MergeIds } from './merge-ids';
import type { JobPlatform } from './platform';
import type {
  CanvasDeviceData,
  CanvasElement,
  DisplayParams,
  DisplayProcessing,
  ElementGroup,
  ModeSettings,
  ParameterRecord,
} from './types';

/** Displays of these types always become one element when their parameters are equal. */
export const VECTOR_GROUP_TYPES: readonly string[] = [
  'VECTOR_ENGRAVING',
  'VECTOR_CUTTING',
  'KNIFE_CUTTING',
  'ACTIVE_DISC_PRESS',
  'ACTIVE_KNIFE_CUT',
  'ACTIVE_PRESS',
];

const MERGE_KEY_FIELDS = [
  'bitmapScanMode',
  'speed',
  'repeat',
  'processingLightSource',
  'processIgnore',
  'bitmapMode',
  'processingType',
  'frequency',
  'power',
  'scanAngle',
  'angleType',
  'crossAngle',
];

/** Where a job's elements stand in the order of processing; every raster type weighs 1 too. */
const PROCESSING_TYPE_WEIGHTS: Readonly<Record<string, number>> = {
  VECTOR_CUTTING: 2,
  VECTOR_ENGRAVING: 1,
  KNIFE_CUTTING: 1,
  BRUSH_PAINTING_LINE: 1,
  BRUSH_PAINTING_BLOCK: 1,
  RELIEF: 1,
  INTAGLIO: 1,
};

export type LightSourceWeights = Readonly<Record<string, number>>;
export const LIGHT_SOURCE_WEIGHTS: LightSourceWeights = { blue: 20, uv: 20, red: 10 };

export interface ArrangeOptions {
  /** The processing types whose images may be rendered together. */
  rasterTypes: readonly string[];
  lightSourceWeights: LightSourceWeights;
  /** Layer tags in the order of processing. */
  layerOrder: readonly string[];
  mergeIds: MergeIds;
  logger: JobPlatform['logger'];
  /** Changes a display's parameters before its keys are made from them. */
  transformCurrentForGk?(params: ParameterRecord, displayId: string): ParameterRecord;
}

export interface Arrangement {
  groups: ElementGroup[];
  /** The processed displays in canvas order. */
  activeElementIds: string[];
}

/**
 * Decides which displays of a canvas become one element, and the layer, order and merge ids of each.
 * Everything is looked up by key: a design may hold thousands of displays.
 */
export function mergeAndGroupData(
  canvasData: readonly CanvasElement[],
  displays: CanvasDeviceData['displays'],
  settings: ModeSettings,
  options: ArrangeOptions,
): Arrangement {
  const byLayer = isGroupByLayer(settings);
  options.logger.info('isGroupByLayer=>', byLayer);
  const entries = prepareDataForDisplay(canvasData, displays, { ...options, settings, byLayer });

  const groups = new Map<string, ElementGroup>();
  const mergeIds = new Map<string, number>();
  const activeElementIds: string[] = [];
  for (const element of canvasData) {
    const params = entries.get(element.id);
    if (!params || params.processIgnore) continue;
    if (!isSafePathPart(element.id)) throw new Error(`display id cannot name a file: ${element.id}`);
    const { x, y, width, height }: ParameterRecord = element;
    // A stored design has null where a value was not a number, and that would count as 0.
    if ([x, y, width, height].includes(null))
      throw new Error('a part of the design has no place or no size.');

    // Part of each key, or passes with equal values would become one image and be burnt only once.
    const { pass = 1 } = element;
    if (params.mergeIdKey) {
      const mergeKey = `${params.mergeIdKey}\n${pass}`;
      if (!mergeIds.has(mergeKey)) mergeIds.set(mergeKey, options.mergeIds.generateMergeId());
      params.merge_id = mergeIds.get(mergeKey);
    }
    // All of a group is processed like its first member. Without `isArea` in the key, an open shape would be burnt as an
    // area, or an area as a mere line.
    const key = params.gk
      ? [params.gk, Object.keys(params), isArea(element, params), pass].join('\n')
      : element.id;
    const group = groups.get(key);
    if (group) group.elementConfig.push(element);
    else
      groups.set(key, { processingParams: params, elementConfig: [element], index: activeElementIds.length });
    activeElementIds.push(element.id);
  }

  const arranged = cutInsideFirst([...groups.values()]);
  groupByLayer(arranged, byLayer ? options.layerOrder : undefined);
  calElePriority(arranged, options);
  return { groups: arranged, activeElementIds };
}

function isGroupByLayer(settings: ModeSettings): boolean {
  if (settings.isMultiFocalLen) return true;
  if (settings.pathPlanning === 'custom') return Boolean(settings.isProcessByLayer);
  return settings.pathPlanning !== 'auto' && settings.processPath === 'layer';
}

function prepareDataForDisplay(
  canvasData: readonly CanvasElement[],
  displays: CanvasDeviceData['displays'],
  options: ArrangeOptions & { settings: ModeSettings; byLayer: boolean },
): Map<string, DisplayParams> {
  const elements = new Map(canvasData.map((element) => [element.id, element]));
  const mergeRasters = options.settings.fillPlanning === 'group';
  const entries = new Map<string, DisplayParams>();
  for (const [id, display] of withParts(canvasData, displays)) {
    if (!display) continue;
    const element = elements.get(id);
    let params = parseDisplayConfig(display);
    if (options.byLayer) params.layerTag = element?.layerTag;
    if (params.enableKerf) {
      params.isClosePath = element?.isClosePath;
      // With the id in its key, a closed path that is widened stays an element of its own.
      if (element?.isClosePath) params.id = id;
    }
    params = options.transformCurrentForGk?.(params, id) ?? params;

    const type = String(params.processingType);
    const isRaster = options.rasterTypes.includes(type);
    const keys = {
      gk: calculateGK(params, id, mergeRasters && isRaster),
      mergeIdKey: isRaster ? calculateMergeIdKey(params) : null,
    };
    entries.set(id, Object.assign(params, { processingType: type, id, keepAlpha: display.keepAlpha }, keys));
  }
  return entries;
}

function parseDisplayConfig(display: DisplayProcessing): ParameterRecord {
  if (Object.keys(display).length === 0) throw new Error('display config is empty.');
  const { processingType, data } = display;
  const processIgnore = isIgnored(display);
  const set = data[processingType];
  if (!set) throw new Error(`display config has no parameters for ${processingType}.`);
  const parameter: unknown = set.parameter[set.materialType] ?? set.parameter.customize;
  // Without a power and speed of its own, the element would be burnt with those of the one before.
  const isComplete = isRecord(parameter) && Object.keys(parameter).length > 0;
  if (!isComplete && !processIgnore)
    throw new Error(`display config has no parameters for ${processingType}.`);
  const known = isComplete
    ? withKnownMode(processingType, withoutForeign(processingType, parameter))
    : undefined;
  return { processIgnore, processingType, ...known };
}

const PHOTO_PARAMETERS = ['bitmapMode', 'powerMinMaxRange'];
/** Parameters that a display may have got from others that were selected with it, though its own form doesn't show them. */
const FOREIGN_PARAMETERS: Readonly<Partial<Record<string, readonly string[]>>> = {
  VECTOR_CUTTING: PHOTO_PARAMETERS,
  VECTOR_ENGRAVING: PHOTO_PARAMETERS,
  FILL_VECTOR_ENGRAVING: PHOTO_PARAMETERS,
  INTAGLIO: PHOTO_PARAMETERS,
  BITMAP_ENGRAVING: ['crossAngle', 'scanAngle', 'angleType'],
};

/**
 * Removes these parameters: with them an area would be burnt with the strongest power of a photo, and a photo crosswise,
 * that is twice.
 */
function withoutForeign(type: string, parameter: ParameterRecord): ParameterRecord {
  const foreign = FOREIGN_PARAMETERS[type] ?? [];
  return Object.fromEntries(Object.entries(parameter).filter(([name]) => !foreign.includes(name)));
}

/** Projects of older versions call a photo's grey levels "Grayscale", or don't name them. */
function withKnownMode(type: string, parameter: ParameterRecord): ParameterRecord {
  const bitmapMode = parameter.bitmapMode || (type === 'BITMAP_ENGRAVING' && 'Grayscale');
  return bitmapMode === 'Grayscale' ? { ...parameter, bitmapMode: 'grayscale' } : parameter;
}

/** Projects of older versions keep the flag with the parameters. */
export function isIgnored({ processIgnore, data }: DisplayProcessing): boolean | undefined {
  return processIgnore ?? (Object.values(data).some((set) => set?.processIgnore) || undefined);
}

/** The key of displays that may become one element consists of all their values, in stored order. */
function calculateGK(params: ParameterRecord, id: string, isMerged: boolean): string {
  const isGrouped = isMerged || VECTOR_GROUP_TYPES.includes(String(params.processingType));
  return isGrouped ? Object.values(params).join('/') : id;
}

function calculateMergeIdKey(params: ParameterRecord): string {
  const fields = new Set(MERGE_KEY_FIELDS);
  if (params.bitmapMode === 'grayscale' && params.powerMinMaxRange) {
    fields.add('powerMinMaxRange');
    fields.delete('power');
  }
  if (params.bitmapEngraveMode === 'dot') fields.add('dotDuration').add('dpi');
  else fields.add('density');
  // Images with different defocus are burnt at different heights.
  if (params.defocus) fields.add('defocus_distance');
  return [...fields]
    .filter((field) => field in params)
    .map((field) => params[field])
    .join('/');
}

/** Layers count from 1; a tag that the order lacks gives 0. */
function groupByLayer(groups: ElementGroup[], layerOrder?: readonly string[]): void {
  const positions = new Map<string | undefined, number>();
  for (const [position, tag] of layerOrder?.entries() ?? []) {
    if (!positions.has(tag)) positions.set(tag, position + 1);
  }
  for (const { processingParams, elementConfig } of groups) {
    processingParams.layer_id = layerOrder ? (positions.get(elementConfig[0]!.layerTag) ?? 0) : 1;
  }
}

function calElePriority(groups: ElementGroup[], options: ArrangeOptions): void {
  const { lightSourceWeights, rasterTypes, logger } = options;
  logger.info('lightSourceWeightMap', lightSourceWeights);
  for (const { processingParams: params } of groups) {
    const type = params.processingType;
    const typeWeight = rasterTypes.includes(type) ? 1 : PROCESSING_TYPE_WEIGHTS[type];
    // A source or type without a weight gives no number, which the manifest writes as null.
    params.priority_id =
      Number(lightSourceWeights[params.processingLightSource ?? 'blue']) + Number(typeWeight);
  }
}
