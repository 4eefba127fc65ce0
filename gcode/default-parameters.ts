/*
 * Holds default settings: one record for the plane mode and one parameter set per processing type.
 * The sets are built once, when the module loads, by a helper that fills in common values.
 * Importers share these objects, and the const assertion doesn't freeze them at run time, so a
 * change made in place shows everywhere.
 */
import type { ModeSettings, ParameterRecord, ParameterSet } from './job/types';

/** The settings of the plane mode in a project that was never set up for a device. */
export const DEFAULT_MODE_SETTINGS: ModeSettings = {
  material: 0,
  lightSourceMode: 'blue',
  thickness: null,
  isProcessByLayer: false,
  pathPlanning: 'auto',
  fillPlanning: 'separate',
  dreedyTsp: false,
  avoidSmokeModal: false,
  scanDirection: 'topToBottom',
  vyxUsed: [],
};

function parameterSet(parameters: ParameterRecord, planType = 'blue'): ParameterSet {
  // The spread comes last, so a type's own values win: bitmap engraving gets power 10 in place of
  // 1, while vector cutting keeps 1 and adds speed 16.
  const customize = { processingLightSource: 'blue', power: 1, repeat: 1, frequency: 30, ...parameters };
  // planType goes only on the set: fill engraving has 'official' there, yet its
  // processingLightSource stays 'blue'.
  return { materialType: 'customize', planType, parameter: { customize } };
}

/** The default parameters of a display, by processing type. */
export const DEFAULT_ELEMENT_PARAMETERS = {
  VECTOR_CUTTING: parameterSet({
    speed: 16,
    enableKerf: false,
    kerfDistance: 0,
    enableBreakPoint: false,
    breakPointSize: 0.5,
    breakPointCount: 2,
    breakPointMode: 'count',
    breakPointDistance: 100,
    breakPointPower: 0,
  }),
  VECTOR_ENGRAVING: parameterSet({ speed: 20, enableKerf: false, kerfDistance: 0 }),
  FILL_VECTOR_ENGRAVING: parameterSet(
    {
      bitmapEngraveMode: 'normal',
      speed: 80,
      density: 100,
      dotDuration: 100,
      dpi: 500,
      bitmapScanMode: 'zMode',
      scanAngle: 0,
      angleType: 2,
      crossAngle: false,
    },
    'official',
  ),
  BITMAP_ENGRAVING: parameterSet({
    power: 10,
    powerMinMaxRange: [1, 10],
    speed: 80,
    bitmapMode: 'grayscale',
    dpi: 500,
    bitmapScanMode: 'zMode',
    bitmapEngraveMode: 'dot',
    dotDuration: 100,
  }),
  RELIEF: parameterSet({
    speed: 80,
    bitmapScanMode: 'zMode',
    sliceNumber: 256,
    density: 100,
    processAngle: 15,
    zAxisMove: false,
    zLayers: 1,
    zDecline: 0.01,
  }),
} as const;
