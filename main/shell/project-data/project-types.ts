import { nameSet, type ValueOf } from '@/common/value-set';
import { ProcessingLightSource } from '@/ext-framework/contract/planning';
import type { ProcessingType, ProcessMode } from '@/ext-framework/contract/processing';
import type {
  DeviceFormValues,
  DisplayProcessing,
  ProcessingParams,
} from '@/ext-framework/contract/project-data';

/** A material has one recommended plan for each light source. */
export const PlanType = ProcessingLightSource;
export type PlanType = ValueOf<typeof PlanType>;

export const DataSourceEvent = {
  KNIFE_COMBINE_MATERIAL_TOAST: 'knifeCombineMaterialToast',
  UPDATE_FORM_DATA: 'updateFormData',
} as const;

/**
 * The form values that describe the workpiece. They stay when the mode is changed. `plansFor` is the model of machine that
 * the material's values are for.
 */
export const projectDeviceKeys = Object.values(
  nameSet('material', 'plansFor', 'thickness', 'perimeter', 'diameter'),
);

/** Parameters that belong to the tool, not to the processing type. */
export const brushParamKeys: readonly string[] = [
  'brush',
  'brushID',
  'brushData',
  'officeBrush',
  'lineOffset',
  'press',
];

/** An element in the canvas's own format. */
export interface DisplayJSON {
  id: string;
  type: string;
  isFill: boolean;
  /** The element that this one is a copy of. */
  sourceId?: string;
  processIgnore?: boolean;
  processingType?: ProcessingType;
  /** The parts of a component. */
  flattenDisplayJSON?: DisplayJSON[];
  /** The elements from which it was made. */
  template?: DisplayJSON[];
  effectData?: { displayProcessConfigMap?: Record<string, unknown> };
  /**
   * For a part: the component that it belongs to. `processId` is the same for all parts that were made from one item of its
   * template.
   */
  rootComponentId?: string;
  processId?: string;
}

export interface CanvasRecord {
  mode: ProcessMode;
  data: DeviceFormValues;
  /** By display id. */
  displays: Record<string, DisplayProcessing>;
}

/** A canvas record in the format of stored projects. */
export interface ExportedCanvas {
  mode: ProcessMode;
  /** Form values by mode. */
  data: Partial<Record<ProcessMode, DeviceFormValues>>;
  displays: Map<string, DisplayProcessing>;
}

/** The values that a material recommends for one way of processing. */
export interface PlanRecord extends ProcessingParams {
  planType: string;
}

export type PlansByType = Partial<Record<ProcessingType, PlanRecord[]>>;

/** An entry of the official material library. */
export interface MaterialRecord {
  /** 0 stands for no material. */
  id: number;
  thickness?: number | null;
  diameter?: number | null;
  processingData?: PlansByType;
  [field: string]: unknown;
}

/** Parameters that the user has saved under a name. */
export interface SavedParamSet {
  id: string;
  processingType?: ProcessingType;
  data: ProcessingParams;
  [field: string]: unknown;
}
