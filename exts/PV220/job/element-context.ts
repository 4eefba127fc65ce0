import { ownEntry, type PlainRecord } from '@/common/records';
import { readNumber } from '../../printer-core/told-settings';
import {
  InkModeGroup,
  type PrintKind,
  printKindByProcessingType,
  SPOT_COLOR_MODE,
} from '../model/print-parameters';
import type { CanvasDisplay } from './canvas-helper';
import type { ElementSettings } from './print-settings';

/** How one display is processed, as the native screens tell it. */
export interface ElementDisplay {
  processingType?: string;
  processIgnore?: boolean;
  /** Settings by processing type. */
  data?: Record<string, { parameter?: { customize?: ElementSettings } } | undefined>;
}

/** What is to be exported of the open project. */
export interface DesignChoice {
  exportIds: string[];
  /** Displays that are only there for the export. */
  appendTempDisplays: string[];
  displays: ReadonlyMap<string, ElementDisplay>;
}

/** One element that is printed by itself. */
export interface UvElementContext {
  key: string;
  uvCustomize: ElementSettings;
  canvasData: CanvasDisplay;
  processingType: string;
  printType: PrintKind;
}

export const getPrintType = (processingType = ''): PrintKind | undefined =>
  ownEntry(printKindByProcessingType, processingType);

export const customizeOf = ({ processingType = '', data }: ElementDisplay): ElementSettings | undefined =>
  ownEntry(data, processingType)?.parameter?.customize;

export const toDisplay = (display: PlainRecord): ElementDisplay => display;

/** Null for a display that can't be printed. */
export function getUVElementContext(
  key: string,
  canvas: ReadonlyMap<string, CanvasDisplay>,
  { displays }: DesignChoice,
): UvElementContext | null {
  const display = displays.get(key);
  const canvasData = canvas.get(key);
  const printType = getPrintType(display?.processingType);
  const told = display && customizeOf(display);
  if (!canvasData || !printType || !told) return null;
  const customize = readFields(told);
  const inkLayers = told.customLayered?.inkLayers?.map(readFields);
  if (inkLayers) customize.customLayered = { ...told.customLayered, inkLayers };
  const uvCustomize = { ...customize, ...limitsOf(customize, printType) };
  return { key, uvCustomize, canvasData, processingType: display.processingType!, printType };
}

const NUMBERS = /^(printThickness|whiteEdgeReduction|smoothness|edgeWidth|saveInk|repeatNum|inkLayer-\d+)$/;

/**
 * A phone may write numbers as text: such a height would be ignored, and the print get the usual one. It may also write null
 * for what isn't set.
 */
const readFields = <T extends object>(told: T): T =>
  Object.fromEntries(
    Object.entries(told)
      .filter(([, value]) => value !== null)
      .map(([name, value]) => [name, NUMBERS.test(name) ? readNumber(value) : value]),
  ) as T;

/** A flat print has no edge to shape, and a raised one can't be stamped with gold. */
function limitsOf(settings: ElementSettings, kind: PrintKind): ElementSettings {
  const { isRaised, glossType, inkMode, inkModeGroup, fluorInkMode } = settings;
  if (kind !== 'PLANE_PRINT') return glossType === 'goldStamping' ? { glossType: 'sandBlasting' } : {};
  // After the user has chosen other inks, the project may still hold the mode of his own layers.
  const isLeftOver = inkMode === SPOT_COLOR_MODE && inkModeGroup === InkModeGroup.FLUORESCENT && fluorInkMode;
  return {
    ...(isRaised !== true && { edgeChamfer: 'vertical', edgeWidth: 0 }),
    ...(isLeftOver && { inkMode: fluorInkMode }),
  };
}
