import type { JobDataParser } from '@/gcode/job/data-parser';
import type { CanvasElement } from '@/gcode/job/types';

const VISIBLE = /[^\s\p{Cf}]/u;

/** A text whose font is missing has no outline. The job would look finished, but lack the text. */
export function assertOutlined({ elementsData }: Pick<JobDataParser, 'elementsData'>): void {
  const lost = elementsData.flatMap(({ elementConfig }) => elementConfig).find(isLost);
  if (lost) throw new Error(`A text could not be read: ${lost.id}`);
}

/**
 * Texts without visible characters are not missed. Other elements may have no outline of their own, such as a component,
 * whose parts have them.
 */
function isLost({ type, path, dPath, text }: CanvasElement): boolean {
  return type === 'TEXT' && !path && !dPath && typeof text === 'string' && VISIBLE.test(text);
}

/**
 * Whether the design asks for tabs, which hold the cut parts in their place. A job never has them: see `parseOutline` of
 * `gcode/job/vector.ts`.
 */
export function lacksTabs({ elementsData }: Pick<JobDataParser, 'elementsData'>): boolean {
  return elementsData.some(
    ({ processingParams: { processingType, enableBreakPoint } }) =>
      processingType === 'VECTOR_CUTTING' && enableBreakPoint === true,
  );
}
