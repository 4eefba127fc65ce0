/*
 * Builds an in-memory machine description from fixed tables. A table of processing types is
 * filtered by mode and image type on request, while default values and speed limits come from
 * small functions. The type names link the tables: each type offered has its defaults under the
 * same key.
 */
import type { Ext } from '@/ext-framework/contract/ext';
import type { ImageType, ProcessingType, ProcessMode } from '@/ext-framework/contract/processing';
import type { ProcessingTypeEntry } from '@/ext-framework/contract/project-data';

const modes: ProcessMode[] = ['LASER_PLANE', 'LASER_CYLINDER', 'LASER_CONVEYOR_FEEDER'];

/**
 * `extra` is spread last, so a knife's `modes` replaces the three laser modes instead of adding to
 * them.
 */
function offer(
  value: ProcessingType,
  imageType: ImageType,
  isFill: boolean,
  extra: Partial<ProcessingTypeEntry> = {},
): ProcessingTypeEntry {
  return { value, imageType, isFill, label: value, modes, ...extra };
}

/**
 * Order matters to callers that take the first match: an unfilled vector in LASER_PLANE finds
 * VECTOR_ENGRAVING before VECTOR_CUTTING.
 */
const processingTypes = [
  offer('VECTOR_ENGRAVING', 'VECTOR', false, { planType: ['blue', 'red'], processHead: ['LASER'] }),
  offer('FILL_VECTOR_ENGRAVING', 'VECTOR', true),
  offer('VECTOR_CUTTING', 'VECTOR', false, { modes: ['LASER_PLANE'] }),
  offer('BITMAP_ENGRAVING', 'BITMAP', true),
  offer('KNIFE_CUTTING', 'VECTOR', false, { modes: ['KNIFE_COMBINE'], processHead: ['PASSIVE_KNIFE'] }),
  offer('ACTIVE_KNIFE_CUT', 'VECTOR', false, { modes: ['KNIFE_COMBINE'], processHead: ['ACTIVE_CUT'] }),
];

const engraving = { power: 10, speed: 100, repeat: 1, laser: 'blue', powerMinMaxRange: [10, 60] };

/** A machine with two lasers and two knives, with the members that the project's data uses. */
export function fakeExt(changes: Partial<Ext> = {}): Ext {
  // `changes` replaces whole members without merging, so a new `deviceDataValues` must list every
  // mode it needs.
  return {
    id: 'Fake',
    deviceDataValues: {
      LASER_PLANE: { material: 0, focalLen: 5 },
      LASER_CYLINDER: { material: 0, rotaryAttachmentType: 'roller' },
      KNIFE_COMBINE: { material: 0 },
    },
    // Each call builds new objects, but the `powerMinMaxRange` array stays shared between them.
    elementDataValues: () => ({
      VECTOR_ENGRAVING: { ...engraving },
      FILL_VECTOR_ENGRAVING: { ...engraving, density: 100 },
      VECTOR_CUTTING: { power: 90, speed: 10, repeat: 1 },
      BITMAP_ENGRAVING: { ...engraving, bitmapMode: 'grayscale' },
      KNIFE_CUTTING: { cutValue: 3 },
      ACTIVE_KNIFE_CUT: { cutValue: 2, brush: 'thin' },
    }),
    // An omitted filter matches everything; LASER_CYLINDER with VECTOR leaves the two vector
    // engraving types.
    getProcessingTypes: ({ mode, imageType } = {}) =>
      processingTypes.filter(
        (type) => (!mode || type.modes.includes(mode)) && (!imageType || type.imageType === imageType),
      ),
    // Any non-empty attachment lowers the maximum, so 'roller' gives 1 to 80.
    getSpeedScope: ({ rotaryAttachmentType }) => ({ min: 1, max: rotaryAttachmentType ? 80 : 400 }),
    ...changes,
  } as Ext;
}
