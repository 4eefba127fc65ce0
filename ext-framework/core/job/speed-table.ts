import type { ExtDefinition, SpeedRange } from '../../contract/definition';
import type { ProcessingType, ProcessMode } from '../../contract/processing';

export interface SpeedQuery {
  mode?: ProcessMode;
  rotaryAttachmentType?: string;
  /** The diameter of the turned piece, in millimetres. Null until the user has entered it. */
  diameter?: number | null;
}

export interface SpeedElement {
  processingType: ProcessingType;
}

/** A missing value means no known limit. */
export interface SpeedScope {
  min?: number;
  max?: number;
}

/** In mm/s: the highest speed for a piece on rollers, and for one that is clamped. */
const MAX_ROLLER_SPEED = 25;
const MAX_CATCH_SPEED = 120;
/** From this diameter on, a clamped piece can be turned at full speed. */
const FULL_SPEED_DIAMETER = 32;

/** The range for the element's type. Ranges for the attachment in use and for the power of the device are preferred. */
export function findSpeedRange(
  table: NonNullable<ExtDefinition['deviceMetaData']>['speed'] = {},
  { mode, rotaryAttachmentType }: SpeedQuery,
  { processingType }: SpeedElement,
  power?: number,
): SpeedRange | undefined {
  const ranges = mode && table[mode];
  if (!ranges) return Object.values(table)[0]?.[0];
  const byType = ranges.filter(({ type }) => type === processingType);
  const byAttachment = rotaryAttachmentType ? byType.filter((range) => range[rotaryAttachmentType]) : [];
  const candidates = byAttachment.length > 0 ? byAttachment : byType;
  const byPower = power ? candidates.find((range) => range.power.includes(power)) : undefined;
  return byPower ?? candidates[0];
}

export function speedScope(
  { min, max }: Partial<SpeedRange> = {},
  { rotaryAttachmentType, diameter }: SpeedQuery,
  { processingType }: SpeedElement,
): SpeedScope {
  if (processingType !== 'VECTOR_ENGRAVING') return { min, max };
  if (rotaryAttachmentType === 'roller') return { min, max: MAX_ROLLER_SPEED };
  if (rotaryAttachmentType !== 'catch') return { min, max };
  const isThin = typeof diameter === 'number' && diameter < FULL_SPEED_DIAMETER;
  return { min, max: isThin ? Math.round(1.17 * Math.PI * diameter) : MAX_CATCH_SPEED };
}
