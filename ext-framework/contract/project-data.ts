import type { MaterialType, RotaryAttachmentType } from './planning';
import type { ImageType, ProcessingType, ProcessMode } from './processing';

/** One way of processing that a model offers. */
export interface ProcessingTypeEntry {
  value: ProcessingType;
  /** Message key. */
  label: string;
  color?: string | number;
  fillColor?: string | number;
  isFill: boolean;
  imageType: ImageType;
  modes: ProcessMode[];
  processHead?: string[];
  /** Allowed plan types, the default one first. */
  planType?: string[];
  filterPlanType?(plans: Record<string, unknown>[], filterData?: unknown): Record<string, unknown>[];
}

/** Processing parameters of one element; every model adds its own. */
export type ProcessingParams = Record<string, unknown>;

/** Form values of a canvas, or their defaults per mode. */
export interface DeviceFormValues {
  rotaryAttachmentType?: RotaryAttachmentType;
  focalLen?: number | null;
  isProcessByLayer?: boolean;
  [field: string]: unknown;
}

/** The parameters for one of the ways in which a display can be processed. */
export interface ProcessingEntry {
  /** `MaterialType`, or the id of a saved parameter set. */
  materialType: MaterialType | string;
  planType?: string;
  /** `official` applies to the official material type, `customize` to all others. */
  parameter: { customize?: ProcessingParams; official?: ProcessingParams };
  /** Set when the machine doesn't allow the chosen speed in the mode of the canvas, with the speed that replaces it. */
  slowed?: { power: unknown; from: number; to: number };
  /** The chosen material has no plan for this machine. These values are defaults instead. */
  missingPlan?: string[];
}

/** How one display is processed. */
export interface DisplayProcessing {
  /** A `DisplayType`. */
  type: string;
  isFill: boolean;
  processingType: ProcessingType;
  processIgnore: boolean;
  processHead?: string;
  /** For a component: the id by which an undo finds the former values of its parts. */
  setBy?: string;
  /** The processing type from before a photo has filled the place of the shape, or the other way round. */
  typeBefore?: ProcessingType;
  /** Set while the mode or the machine doesn't offer the chosen type, with the one that replaces it. */
  replacedType?: { from: ProcessingType; to: ProcessingType };
  /** The material and the machine model to which its official values belong. */
  plansOf?: string;
  data: Partial<Record<ProcessingType, ProcessingEntry>>;
  [field: string]: unknown;
}

/** What extensions use of the canvas. */
export interface ProjectCanvas {
  id: string;
  getCanvasData(options: object): Promise<Record<string, unknown>[]>;
  /** Null when the canvas has none of the displays. */
  getSpecifiedDisplaysShotById(options: {
    displayIds: string[];
    scaleNum?: number;
  }): Promise<{ canvas: HTMLCanvasElement } | null>;
  plugins: { type: string; name: string }[];
  getPluginByName(name: string): unknown;
  registerPlugin(plugin: unknown): void;
  unRegisterPluginByName(name: string): void;
}

/** The project data that the host binds to the current extension. */
export interface ProjectDataSource {
  canvasId: string;
  /** By canvas id. */
  readonly data: Record<string, { mode: ProcessMode; data: DeviceFormValues }>;
  /** A copy of the current canvas's record. */
  readonly currentDeviceData: {
    mode: ProcessMode;
    /** Form values by mode. */
    data: Partial<Record<ProcessMode, DeviceFormValues>>;
    /** By display id. */
    displays: Map<string, DisplayProcessing>;
  };
  readonly currentModeData: DeviceFormValues;
  readonly currentDeviceModeData: DeviceFormValues & { mode: ProcessMode };
  canvasManager: {
    canvas: ProjectCanvas;
    currentCanvas: ProjectCanvas;
    /** All canvases of the project. Without an editor module it is missing, or a mere function. */
    canvasList?: { values?(): Iterable<ProjectCanvas> };
    /** Both are missing while the app has no open editor. */
    activeCanvas?(canvasId: string): unknown;
    inactiveCanvas?(canvasId: string): unknown;
    /** SVG path data in millimetres around the displays. Undefined if there is nothing to outline. */
    extractContours(displayIds: string[]): string | undefined;
  };
  customToolManager?: { canvas: ProjectCanvas };
  isMaterialGCodeGenerate: boolean;
  setDeviceFormValues(key: string, value: unknown, notify?: boolean): void;
  setProcessParamValues(displayId: string, key: string, value: unknown): void;
  /** `keepCustomizeParameter` is set when another laser was mounted, but the user has not asked for its values. */
  batchUpdateLaser(laser: unknown, options?: { keepCustomizeParameter?: boolean }): void;
}
