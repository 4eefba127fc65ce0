import { Display } from '../displays/display';
import type { CanvasContext } from './canvas-context';
import type { DisplayQueryOptions } from './canvas-options';

/** "all", "selected", or a list of displays and ids. */
export type DisplayQuery = string | readonly (Display | string)[];

/** The displays that a host or an extension refers to. */
export function resolveDisplays(
  { modes, scene, selection }: CanvasContext,
  query: DisplayQuery,
  options?: DisplayQueryOptions,
): Display[] {
  if (query === 'selected') return [...selection.displays];
  if (query === 'all') return scene.query({ ...modes.curSubEditMode?.modeConfig, ...options });
  if (typeof query === 'string' || query.length === 0) return [];
  if (query.every((item) => item instanceof Display)) return [...query];
  const ids = query.map((item) => (typeof item === 'string' ? item : item.id));
  return scene.query({ scope: 'all', ...options, ids });
}
