/*
 * Holds the processing types, modes and default values that are offered for this laser machine.
 * The element defaults are put together from shared pieces and suit any laser at first.
 * applyPowerDefaults then lays the values for a laser of 10 or 20 watts over a copy of them, while
 * decideLaserPowerValue names the parameter set for the same two powers.
 */
import type { ElementDefaults } from '@/ext-framework/contract/ext';
import type { ImageType, ProcessingType, ProcessMode } from '@/ext-framework/contract/processing';
import type { DeviceFormValues, ProcessingTypeEntry } from '@/ext-framework/contract/project-data';

const ENGRAVE = { color: 16421416, fillColor: '#f9932b' };
const CUT = { color: 10036991, fillColor: '#9928ff' };

/**
 * Fills in what all entries share, so a type for another head or mode can't be made with it as it
 * stands.
 */
const offer = (
  value: ProcessingType,
  label: string,
  imageType: ImageType,
  isFill: boolean,
  colours = ENGRAVE,
): ProcessingTypeEntry => ({
  value,
  label: `device.processing_type.${label}`,
  ...colours,
  isFill,
  imageType,
  processHead: ['LASER'],
  modes: ['LASER_PLANE'],
});

export const processingTypes: ProcessingTypeEntry[] = [
  offer('VECTOR_ENGRAVING', 'line_engrave', 'VECTOR', false),
  offer('FILL_VECTOR_ENGRAVING', 'fill_engrave', 'VECTOR', true),
  offer('VECTOR_CUTTING', 'line_cut', 'VECTOR', false, CUT),
  offer('BITMAP_ENGRAVING', 'engrave', 'BITMAP', true),
];

/** The processing modes, with what the host shows for each. */
export const processingModes = [
  {
    iconName: 'new-device-group-baseplate-flat-unselected',
    label: 'device.mode.laser_flat',
    value: 'LASER_PLANE' as const,
  },
];

export const deviceDataValues: Partial<Record<ProcessMode, DeviceFormValues>> = {
  LASER_PLANE: {
    material: 0,
    focalLen: null,
    isProcessByLayer: false,
    pathPlanning: 'auto',
    fillPlanning: 'separate',
    scanDirection: 'topToBottom',
    enableOddEvenKerf: true,
  },
};

const common = { power: 1, repeat: 1, laser: 'laser_10W', processHead: 'LASER' };
const kerf = { enableKerf: false, kerfDistance: 0 };
const defocus = { defocus: false, defocus_distance: 3 };
/**
 * The density equals the one for 10 watts in powerDefaults, which replaces it for 20 watts.
 */
const raster = { density: 90, bitmapScanMode: 'zMode' };

/** The default values of an element, by the way in which it is processed: power in percent, speed in mm/s. */
export const elementDefaults: ElementDefaults = {
  VECTOR_CUTTING: {
    ...common,
    speed: 16,
    ...kerf,
    cuttingDrop: false,
    sinkingMethod: 'one',
    firstCuttingDropValue: 1,
    cuttingDropValue: 1,
    descentIntervalDescent: 1,
    descentPerStep: 1,
    enableBreakPoint: false,
    breakPointSize: 0.5,
    breakPointMode: 'count',
    breakPointCount: 2,
    breakPointDistance: 100,
    breakPointPower: 0,
    enableOverCut: false,
    overCutDistance: 0.5,
  },
  VECTOR_ENGRAVING: { ...common, speed: 20, ...defocus, ...kerf },
  FILL_VECTOR_ENGRAVING: { ...common, speed: 80, ...raster, ...defocus, ...kerf },
  BITMAP_ENGRAVING: { ...common, speed: 80, ...raster, bitmapMode: 'grayscale' },
};

interface PowerDefault {
  /**
   * The name of an element's field. It is a plain string, so the compiler doesn't notice a
   * misspelt one.
   */
  parameter: string;
  types: readonly ProcessingType[];
  /** By the laser's power in watts. */
  values: Readonly<Partial<Record<number, unknown>>>;
}

/**
 * For 20 watts, a cut gets laser_20W and a drop of 3, and a fill engraving the density 60. The 10
 * watt values also change something: the drop of a cut goes from 1 to 2.
 */
const powerDefaults: readonly PowerDefault[] = [
  {
    parameter: 'density',
    types: ['FILL_VECTOR_ENGRAVING', 'BITMAP_ENGRAVING'],
    values: { 10: 90, 20: 60 },
  },
  {
    parameter: 'laser',
    types: ['VECTOR_CUTTING', 'VECTOR_ENGRAVING', 'FILL_VECTOR_ENGRAVING', 'BITMAP_ENGRAVING'],
    values: { 10: 'laser_10W', 20: 'laser_20W' },
  },
  { parameter: 'cuttingDropValue', types: ['VECTOR_CUTTING'], values: { 10: 2, 20: 3 } },
];

/** A copy of the defaults with what is better for that laser. */
export function applyPowerDefaults(defaults: ElementDefaults, power: number): ElementDefaults {
  // The caller's table must stay as it is, or the values for one laser would remain for the next.
  const own = structuredClone(defaults);
  for (const { parameter, types, values } of powerDefaults) {
    // A power without values, such as 15, leaves the copy unchanged. Comparing with undefined lets
    // a value of 0 or false still count.
    if (values[power] === undefined) continue;
    // A type that the defaults lack gets an entry with just this parameter, as spreading undefined
    // adds nothing.
    for (const type of types) own[type] = { ...own[type], [parameter]: values[power] };
  }
  return own;
}

/** The parameter set for a laser; undefined if there is none for its power. */
export function decideLaserPowerValue(power: unknown): 'laser_10W' | 'laser_20W' | undefined {
  // The comparison is strict, so the text '10' gives undefined.
  if (power === 10) return 'laser_10W';
  return power === 20 ? 'laser_20W' : undefined;
}
