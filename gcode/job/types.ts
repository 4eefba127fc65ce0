// The records a job is made from and made of. Lengths are in millimetres unless a field says otherwise.

import type { Letter } from './bare-lines';

export interface Box {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** One display as the canvas exports it for processing. */
export interface CanvasElement extends Box {
  id: string;
  /** "BITMAP" in any letter case is an image, everything else a path. */
  type: string;
  isFill?: boolean;
  /** The element is neither counted nor measured. */
  nonCanvas?: boolean;
  layerTag?: string;
  isClosePath?: boolean;
  /** SVG path data. */
  path?: string;
  dPath?: string;
  fillRule?: string;
  /** The letters of a text. */
  charJSONs?: Letter[] | null;
  /** RGBA pixels, absent when the export wrote them to the file `extraPath`. */
  imgData?: unknown;
  extraPath?: string;
  /** Size of the source image in pixels. */
  oWidth?: number;
  oHeight?: number;
  base64?: string;
  /** The height of the element, in a job with several heights. */
  z?: number;
  /** In a job with several passes: 2 and more for the further ones. */
  pass?: number;
  style?: { customZ?: number; [field: string]: unknown };
  stroke?: { customZ?: number; [field: string]: unknown };
  [field: string]: unknown;
}

/** Processing parameters of one display for one material type; every model has its own. */
export type ParameterRecord = Record<string, unknown>;

export interface ParameterSet {
  materialType: string;
  /** Only in older projects. */
  processIgnore?: boolean;
  planType?: string;
  parameter: { customize?: ParameterRecord; official?: ParameterRecord; [materialType: string]: unknown };
}

/** How one display is processed. */
export interface DisplayProcessing {
  processingType: string;
  processIgnore?: boolean;
  keepAlpha?: boolean;
  isFill?: boolean;
  type?: string;
  /** By processing type. */
  data: Partial<Record<string, ParameterSet>>;
  [field: string]: unknown;
}

/** The settings of one processing mode, as far as job preparation reads them. */
export interface ModeSettings {
  pathPlanning?: string;
  fillPlanning?: string;
  processPath?: string;
  isProcessByLayer?: boolean;
  isMultiFocalLen?: boolean;
  dreedyTsp?: boolean;
  scanDirection?: string;
  requiredBitmapMode?: string;
  [field: string]: unknown;
}

/** The processing data of one canvas. */
export interface CanvasDeviceData {
  /** A processing mode, the key of its settings in `data`. */
  mode: string;
  data: Partial<Record<string, ModeSettings>>;
  /** By display id. */
  displays: Map<string, DisplayProcessing>;
  /** Where the piece in a rotary attachment begins, as the user has placed its axis. */
  centralAxisPosition?: number | { startX: number; startY: number };
}

/** The parameters of a display on their way into a manifest element. The order of the fields matters. */
export interface DisplayParams {
  id: string;
  processingType: string;
  processIgnore?: boolean;
  processingLightSource?: string;
  /** Displays with the same group key become one element. */
  gk: string;
  /** Rasters with the same key share one `merge_id`. */
  mergeIdKey: string | null;
  merge_id?: number;
  layer_id?: number;
  priority_id?: number;
  customZ?: number;
  [field: string]: unknown;
}

/** Displays that are processed as one. */
export interface ElementGroup {
  /** The parameters of the group's first display. */
  processingParams: DisplayParams;
  /** The members in canvas order. */
  elementConfig: CanvasElement[];
  /** Position of the first member among the processed displays. */
  index: number;
}

/** Where a machine works in one of its modes, by size on the canvas. */
export interface ProcessingArea {
  /** The processing mode. */
  key?: string;
  width: number;
  height: number;
  /** The size of the machine's own bed, if the area is larger. */
  baseWidth?: number;
  baseHeight?: number;
  /** Where programs start in the area. */
  startX?: number;
  startY?: number;
  /** The distance from the machine's origin. */
  offsetX?: number;
  offsetY?: number;

  // How a canvas shows the area.
  angle?: number;
  scaleMode?: 'width';
  gridOption?: { cellSize2?: number };
  bgMaskSize?: { width: number; height: number };
}

/** Maps an axis of the drawing ("P1", "P2") to one of the machine ("X", "Y", "U"). */
export interface AxisTransform {
  originalKey: string;
  targetKey: string;
  /** Undefined if the perimeter for a rotary attachment is not known. */
  factor?: number;
  /** The place on the drawing at which the machine's axis is at 0, in mm. */
  offset: number;
}

/** The job-wide parameters of a manifest. */
export interface ProcessParams {
  processMode: string;
  start: { x: number; y: number; z?: number };
  size: { w: number; h: number };
  offset: { x: number; y: number };
  /** mm/s² */
  accel: unknown;
  id?: number | string;
  transform?: AxisTransform[];
  rotateMultiple?: number | null;
  uMultiple?: number;
  swap_xy?: number;
  enableRelative?: boolean;
  processDirection?: { direct: string; angle?: number };
  imageComposite?: string;
  imagePlanning?: string;
  dreedyTsp?: boolean;
  scanDirection?: string;
  requiredBitmapMode?: string;
  isMultiFocalLen?: boolean;
  [field: string]: unknown;
}

/** One entry of a manifest's `elements`; every processing parameter of the display passes through. */
export interface ProcessElement {
  id?: string;
  /** The element's file in the job folder. */
  filename?: string;
  /** "bitmap" or "Vector". */
  type?: string;
  x: number;
  y: number;
  /** Pixels for images, millimetres for paths and for images with `notResize`. */
  width?: number;
  height?: number;
  /** The size of an image on the canvas. */
  cWidth?: number;
  cHeight?: number;
  /** Horizontal and vertical dots per inch. */
  dpi?: [number, number];
  /** Dots per centimetre. */
  density?: number;
  /** Tenths of a percent. */
  power?: number;
  powerMinMaxRange?: [number, number];
  /** mm/min */
  speed?: number;
  repeat?: number;
  processDirection?: ProcessParams['processDirection'];
  processingType?: string;
  processingLightSource?: string;
  bitmapMode?: string;
  layer_id?: number;
  priority_id?: number;
  merge_id?: number;
  customZ?: number;
  head?: string;
  tail?: string;
  [field: string]: unknown;
}

/** How a job is framed: power in percent, speed in mm/s. */
export interface WalkBorderParams {
  mode: string;
  power: number;
  speed: number;
}

/** A drawn outline that is framed in place of the job's rectangle. */
export interface BorderOutline extends Box {
  path: string;
}

/** A shape outside of which nothing is processed. */
export interface MaskInfo extends Box {
  /** The shape as an SVG document; without it there is no mask. */
  svgText?: string;
  /** Degrees about the top-left corner. */
  angle?: number;
  /** The mask's rectangle on the canvas; where given, it is the job's rectangle too. */
  canvasElementState?: Box;
}

/** A rectangle by its edges; infinite while nothing was measured. */
export interface BoundingRect {
  top: number;
  left: number;
  bottom: number;
  right: number;
  width: number;
  height: number;
}
