import type { CanvasContext } from '../../core/canvas-context';
import { type DisplayQuery, resolveDisplays } from '../../core/resolve-displays';
import type { OutlinedDisplay } from '../../displays/display-paths';
import { DisplayType } from '../../vocab/display-types';
import { type ToPathOptions, toPath } from './display-to-path';

export function displayPathsApi(context: CanvasContext) {
  return {
    /** A path text for each display, in the world: its exact outline if that is preferred, else the box around it. */
    async getDisplaysPath(
      query: DisplayQuery,
      { prefer, ...options }: ToPathOptions & { prefer?: string } = {},
    ): Promise<string[]> {
      const paths: string[] = [];
      for (const display of resolveDisplays(context, query) as OutlinedDisplay[]) {
        const isExact = prefer === 'accuracy' && display.type !== DisplayType.TEXT;
        const pathType = isExact ? 'path' : 'path-rotated-box';
        const own = { relativeObj: context.view, pathType, withStroke: true } as const;
        paths.push((await toPath(display, { ...own, ...options })).toString());
      }
      return paths;
    },
  };
}
