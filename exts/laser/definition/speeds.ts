/*
 * Lists, for each process mode, the lowest and highest speed of each way of processing offered
 * there, built by one helper with a minimum of 2. In the cylinder mode each type occurs twice,
 * once for each attachment, so the type alone doesn't identify an entry.
 */
import type { ExtDefinition, SpeedRange } from '@/ext-framework/contract/definition';
import type { ProcessingType } from '@/ext-framework/contract/processing';

function range(type: ProcessingType, max: number, attachment?: 'roller' | 'catch'): SpeedRange {
  // Spreading `undefined` adds nothing, so an entry without an attachment has no such key, while
  // 'roller' gives `roller: true`.
  return { type, power: [], min: 2, max, ...(attachment && { [attachment]: true }) };
}

/** In mm/s; the attachments turn a piece at speeds of their own. */
export const speed: NonNullable<ExtDefinition['deviceMetaData']>['speed'] = {
  LASER_PLANE: [
    range('VECTOR_ENGRAVING', 10_000),
    range('FILL_VECTOR_ENGRAVING', 10_000),
    range('VECTOR_CUTTING', 8000),
    range('BITMAP_ENGRAVING', 8000),
  ],
  LASER_CYLINDER: [
    range('VECTOR_ENGRAVING', 25, 'roller'),
    range('FILL_VECTOR_ENGRAVING', 400, 'roller'),
    range('BITMAP_ENGRAVING', 400, 'roller'),
    range('VECTOR_ENGRAVING', 120, 'catch'),
    range('FILL_VECTOR_ENGRAVING', 400, 'catch'),
    range('BITMAP_ENGRAVING', 400, 'catch'),
  ],
  CONVEYOR_EXTENSION: [
    range('VECTOR_ENGRAVING', 160),
    range('FILL_VECTOR_ENGRAVING', 3000),
    range('BITMAP_ENGRAVING', 8000),
  ],
  RELIEF_PROCESS: [
    range('VECTOR_ENGRAVING', 10_000),
    range('FILL_VECTOR_ENGRAVING', 10_000),
    range('RELIEF', 10_000),
    range('INTAGLIO', 10_000),
  ],
};
