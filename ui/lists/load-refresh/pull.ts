import { remInPixels } from '../../foundation/measure';
import type { Numeric } from '../../foundation/units';

export type PullStatus = '' | 'pulling' | 'loosing' | 'loading' | 'success';

/** Lengths are in pixels for a root font of this size. */
const DESIGN_FONT_SIZE = 16;
const DEFAULT_HEIGHT = 8.5;

/** Only rem can be converted. Other units are only used by the stylesheet. */
function inRem(height: Numeric): number {
  if (typeof height === 'number') return height / DESIGN_FONT_SIZE;
  return height.endsWith('rem') ? Number.parseFloat(height) : DEFAULT_HEIGHT;
}

export function inPixels(height: Numeric): number {
  return inRem(height) * remInPixels();
}

export function heightStyle(height: Numeric): { height: string } | undefined {
  if (height === DEFAULT_HEIGHT * DESIGN_FONT_SIZE) return undefined;
  return { height: typeof height === 'number' ? `${inRem(height)}rem` : height };
}

/** The farther the finger moves, the more slowly the list follows. */
export function damp(distance: number, reference: number): number {
  const beyond = Math.max(0, distance - reference);
  return Math.round(distance - beyond / 2 - Math.max(0, beyond - reference) / 4);
}
