/*
 * Answers requests that add, remove, find and restyle displays, each with the canvas context and
 * the sender's data. A returned value becomes the reply, while undefined means that no reply is
 * sent. The scene handles displays of the viewport, whereas those of the temporary layer are put
 * straight into their container. Single values and lists are both accepted where a request
 * flattens its input.
 */
import { pickFields } from '@/common/plain-data';
import type { AddOptions, CanvasContext } from '../core/canvas-context';
import type { DisplayQueryOptions } from '../core/canvas-options';
import { requestTable } from '../core/canvas-request';
import { resolveDisplays } from '../core/resolve-displays';
import type { Display } from '../displays/display';
import type { Point } from '../geometry/types';
import { pickAt } from '../selection/select';
import { type LayerScope, TargetContainer } from '../vocab/layout';

interface Children {
  objs: Display | Display[];
  type: string;
}

type AddChildOptions = AddOptions & {
  skipBeforeAdd?: boolean;
  beforeAddActions?: AddOptions['beforeActions'];
};

/** A press, as an event of the scene graph or of the canvas, or just a point of the world. */
interface HitRequest {
  point?: Point;
  rightClick?: boolean;
  world?: Point;
  global?: Point;
  button?: number;
}

const RIGHT_BUTTON = 2;

/** Requests about the canvas's layers: their content, what lies under the pointer, and how they are shown. */
export const layerRequests = requestTable({
  ADD_CHILD: {
    run(
      { scene, view }: CanvasContext,
      { objs, type, options = {} }: Children & { options?: AddChildOptions },
    ) {
      const displays = [objs].flat();
      // A type other than these two is ignored without an error.
      if (type === TargetContainer.viewport) {
        const { autoSelected, ignoreUpdateZOrder, ignoreBeforeHook } = options;
        scene.add(displays, { autoSelected, ignoreUpdateZOrder, ignoreBeforeHook });
      } else if (type === TargetContainer.tempLayer) {
        // Displays of the temporary layer don't pass through scene.add, so they are prepared here,
        // unless the sender asks to skip that.
        if (!options.skipBeforeAdd) scene.prepare(displays, options.beforeAddActions);
        for (const display of displays) view.tempLayer.addChild(display);
      }
    },
  },
  REMOVE_CHILD: {
    run({ scene, view }, { objs, type }: Children) {
      const displays = [objs].flat();
      if (type === TargetContainer.viewport) scene.remove(displays);
      else if (type === TargetContainer.tempLayer) view.tempLayer.removeChild(...displays);
    },
  },
  HIT_ELEMENT: {
    replyIn: 'element',
    run(context, { point, rightClick, world, global, button }: HitRequest) {
      // A point of the world is used as it is, and a global one is converted first. With no point
      // at all, the answer is null.
      const at = point ?? world ?? (global && context.view.toWorld(global));
      // Null is an answer, too: it makes a plugin remove its mark.
      return (at && pickAt(context, at, rightClick ?? button === RIGHT_BUTTON)) ?? null;
    },
  },
  GET_INTERACT_ELEMENT: {
    // The scope is spread last, so it wins over a scope that slipped into the options.
    run: (
      context,
      {
        scope = 'displayLayer',
        options,
      }: { scope?: LayerScope; options?: Omit<DisplayQueryOptions, 'scope'> } = {},
    ) => resolveDisplays(context, 'all', { ...options, scope }),
  },
  GET_ELEMENT: {
    run(
      { view },
      { options, scope }: { options?: { displays?: string | string[] }; scope?: LayerScope } = {},
    ) {
      // Without ids, everything in the container is returned. A display named emptyLayer is left
      // out even if its id is asked for.
      const ids = [options?.displays ?? 'all'].flat();
      const children = view.getContainer(scope ?? 'displayLayer').children as Display[];
      return children.filter(
        ({ id, name }) => (ids.includes('all') || ids.includes(id)) && name !== 'emptyLayer',
      );
    },
  },
  CHANGE_CURSOR: {
    run({ surface }, { type = 'default' }: { type?: string } = {}) {
      surface.setCursor(type);
    },
  },
  DISPLAY_TRANSLUCENT: {
    run(
      { plugins, scene },
      {
        opacity = 1,
        excludes = [],
        emitToPlugin = true,
      }: { opacity?: number; excludes?: (Display | string)[]; emitToPlugin?: boolean } = {},
    ) {
      // Entries may be displays or ids, so each display is looked up both ways. Excluded displays
      // keep the alpha they have, and a call without data sets the others back to 1.
      const excluded = new Set<unknown>(excludes);
      for (const display of scene.query()) {
        if (!excluded.has(display) && !excluded.has(display.id)) display.alpha = opacity;
      }
      // Plugins hear only the opacity, not which displays were excluded.
      if (emitToPlugin) plugins.notify({ eventName: 'DISPLAY_TRANSLUCENT', data: { opacity } });
    },
  },
  CUR_LAYER_CONFIG: {
    run: ({ config }, { attrs }: { attrs: string[] }) => pickFields(config.displayConfig, attrs),
  },
  INTERACTIVE_CHILDREN: {
    run({ scene }, { displays, interactive }: { displays: string | string[]; interactive: boolean }) {
      // Undefined leaves the query without a filter by id, unlike an empty list, which is passed
      // on as it is.
      const ids = displays === 'all' ? undefined : [displays].flat();
      for (const display of scene.query({ ids })) display.interactiveChildren = interactive;
    },
  },
  UPDATE_THUMBNAIL: {
    run({ events }, { displays }: { displays: Display[] }) {
      events.emit(
        'THUMBNAIL_CHANGED',
        displays.map(({ id }) => id),
      );
    },
  },
});
