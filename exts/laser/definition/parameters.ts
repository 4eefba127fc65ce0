import type { ElementDefaults } from '@/ext-framework/contract/ext';
import type { ImageType, ProcessingType, ProcessMode } from '@/ext-framework/contract/processing';
import type { DeviceFormValues, ProcessingTypeEntry } from '@/ext-framework/contract/project-data';
import { DEFAULT_ELEMENT_PARAMETERS, DEFAULT_MODE_SETTINGS } from '@/gcode/default-parameters';

export const processingModes: ProcessMode[] = [
  'LASER_PLANE',
  'LASER_CYLINDER',
  'CONVEYOR_EXTENSION',
  'RELIEF_PROCESS',
];

/** The settings of each mode before the user has changed any. */
export const deviceDataValues = Object.fromEntries(
  processingModes.map((mode) => [mode, { ...DEFAULT_MODE_SETTINGS } as DeviceFormValues]),
);

/** The default values of an element, by the way in which it is processed. */
export const elementDataValues: ElementDefaults = Object.fromEntries(
  Object.entries(DEFAULT_ELEMENT_PARAMETERS).map(([type, { parameter }]) => [
    type,
    { ...parameter.customize },
  ]),
);
elementDataValues.INTAGLIO = { ...elementDataValues.RELIEF };
// `density` is for photos that are engraved in lines, not in dots. Materials and saved sets only bring what is named here.
elementDataValues.BITMAP_ENGRAVING = { ...elementDataValues.BITMAP_ENGRAVING, density: 100 };

/** For machines that burn with an ultraviolet laser alone. Their blue one only frames. */
export const uvElementDataValues: ElementDefaults = Object.fromEntries(
  Object.entries(elementDataValues).map(([type, values]) => [
    type,
    { ...values, processingLightSource: 'uv' },
  ]),
);

const offer = (
  value: ProcessingType,
  label: string,
  imageType: ImageType,
  modes = processingModes,
): ProcessingTypeEntry => ({ value, label, imageType, isFill: value !== 'VECTOR_ENGRAVING', modes });

const relief: ProcessMode[] = ['RELIEF_PROCESS'];
const flat = processingModes.filter((mode) => mode !== 'RELIEF_PROCESS');

/** The ways of processing, the first one that fits an element being its default. */
export const processingTypes: ProcessingTypeEntry[] = [
  offer('VECTOR_ENGRAVING', 'device.processing_type.line_engrave', 'VECTOR'),
  offer('FILL_VECTOR_ENGRAVING', 'device.processing_type.fill_engrave', 'VECTOR'),
  { ...offer('VECTOR_CUTTING', 'device.processing_type.line_cut', 'VECTOR', ['LASER_PLANE']), isFill: false },
  offer('BITMAP_ENGRAVING', 'device.processing_type.engrave', 'BITMAP', flat),
  offer('RELIEF', 'device.sablomax.relief', 'BITMAP', relief),
  offer('INTAGLIO', 'device.common.incise', 'VECTOR', relief),
];
