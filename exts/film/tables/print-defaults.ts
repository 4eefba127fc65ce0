/*
 * Fixed data for prints on this printer: the frame, the film materials, the starting parameters,
 * and the modes and processing types on offer. The parts are tied by plain names: `LASER_PLANE`
 * links the mode to its parameters and to the processing type, and `VELMORA_PRINT` links that type
 * to its element defaults. Rename either in all places together.
 */
import type { ElementDefaults } from '@/ext-framework/contract/ext';
import type { ProcessMode } from '@/ext-framework/contract/processing';
import type { DeviceFormValues, ProcessingTypeEntry } from '@/ext-framework/contract/project-data';
import { ParamTemplate, RenderingIntent, WhiteInkLayer } from '../../printer-core/print-choices';
import { StripPosition } from '../../printer-core/side-strips';
import { readNumber } from '../../printer-core/told-settings';

/** The largest print, in mm. */
export const FRAME = { width: 356, height: 460 };

/** The maker's film, and any other; the roaster takes only the first. */
export const FilmMaterial = { OFFICIAL: 3666, OTHER: 3667 } as const;
/**
 * Takes a value of any type and compares it only after `readNumber`. Whatever doesn't come out as
 * 3667 gives false, so a false answer doesn't prove that the film is the official one.
 */
export const isOtherFilm = (material: unknown): boolean => readNumber(material) === FilmMaterial.OTHER;

/**
 * Without margins the frame starts at the full 356 x 460 mm. This is one shared object: copy it
 * before changing values, or later readers get them as defaults.
 */
export const filmDefaultPrintParams: Partial<Record<ProcessMode, DeviceFormValues>> = {
  LASER_PLANE: {
    material: 0,
    xPrecision: 720,
    yPrecision: 900,
    dpiAndPassNum: '720_1200_8',
    paramTemplate: ParamTemplate.NORMAL,
    passNum: 6,
    whiteInkLayer: WhiteInkLayer.fill,
    imagePrinting: true,
    knifeType: 'frame',
    jumpWhite: false,
    renderingIntent: RenderingIntent.PERCEPTION,
    /** The profile that belongs to the resolution. */
    optionalIccFileName: 'default',
    frameNum: 1,
    feathering: 100,
    whiteInkShrink: 0,
    direction: 1,
    colorOfInkVolume: 1,
    whilehithOfInkVolume: 0.75,
    stripPosition: StripPosition.none,
    stripDistance: 10,
    frameHeight: FRAME.height,
    frameWidth: FRAME.width,
    frameMarginTop: 0,
    frameMarginRight: 0,
    frameMarginBottom: 0,
    frameMarginLeft: 0,
    papelSetting: 'NORMAL',
  },
};

/**
 * `as const` keeps `LASER_PLANE` a literal type.
 */
export const filmProcessingModes = [
  { icon: 'new-device-group-baseplate-flat-light', label: '普通打印', value: 'LASER_PLANE' },
] as const;
/**
 * The same array under a second name.
 */
export { filmProcessingModes as filmDeviceModes };

/**
 * `modes` limits the type to the listed modes.
 */
export const filmProcessingTypes: ProcessingTypeEntry[] = [
  {
    value: 'VELMORA_PRINT',
    label: 'device.processing_type.engrave',
    color: 0xfa9228,
    fillColor: '#f9932b',
    isFill: true,
    modes: ['LASER_PLANE'],
    imageType: 'BITMAP',
  },
];

/** All parameters belong to the whole print. */
export const filmElementDataValues: ElementDefaults = {
  VELMORA_PRINT: { type: 'VELMORA_PRINT', deviceDynamicFields: {} },
};
