import type { JobDataParser } from '@/gcode/job/data-parser';
import type { CanvasElement } from '@/gcode/job/types';

const VISIBLE = /[^\s\p{Cf}]/u;

/** Without its font a text has no outline. Left out, it would be missing from what looks like a finished job. */
export function assertOutlined({ elementsData }: Pick<JobDataParser, 'elementsData'>): void {
  const lost = elementsData.flatMap(({ elementConfig }) => elementConfig).find(isLost);
  if (lost) throw new Error(`A text could not be read: ${lost.id}`);
}

/** Nobody misses what shows nothing. Others may have no outline of their own, as a component beside its parts. */
function isLost({ type, path, dPath, text }: CanvasElement): boolean {
  return type === 'TEXT' && !path && !dPath && typeof text === 'string' && VISIBLE.test(text);
}
