import type { CanvasContext } from '../core/canvas-context';
import type { ChangedAttributes } from '../core/canvas-events';
import type { DisplayQueryOptions } from '../core/canvas-options';
import type { PointerInput } from '../core/pointer-input';
import type { Display } from '../displays/display';
import type { Point } from '../geometry/types';
import { displaysBelow, pickAt, selectSameGroup, toggleSelected } from '../selection/select';

const RIGHT_BUTTON = 2;

/** A press, or just a point of the world. */
type Aim = Pick<PointerInput, 'world' | 'button'> | { point: Point; rightClick?: boolean };

const pointOf = (aim: Aim) => ('point' in aim ? aim.point : aim.world);
const isRightClick = (aim: Aim) => ('point' in aim ? !!aim.rightClick : aim.button === RIGHT_BUTTON);

/** The displays under the pointer, and what a press would select. */
export function inputApi(context: CanvasContext) {
  const { events, hover, scene, selection } = context;
  return {
    /** The display that a press there would select. */
    getPenetrableElement: (aim: Aim): Display | undefined => pickAt(context, pointOf(aim), isRightClick(aim)),
    /** All displays below the point, including hidden and locked ones, for a list to choose from. */
    getCurrentPenetrableTargets(aim: Aim): readonly Display[] {
      hover.penetrable = displaysBelow(context, pointOf(aim));
      return hover.penetrable;
    },
    get currentPenetrableTargets(): readonly Display[] {
      return hover.penetrable;
    },
    multiSelect: (display: Display) => toggleSelected(context, display),
    selectSameGroup: (display: Display) => selectSameGroup(context, display),

    get currentPointerOverTargets(): readonly Display[] {
      return hover.displays;
    },
    highlightPointerOverTarget: () => hover.highlight(),
    resetPointerOverTarget: () => hover.clear(),
    highlightDisplays(ids: string[], options?: DisplayQueryOptions): void {
      hover.show(scene.query({ ...options, scope: 'all', ids }));
    },
    resetHighlightDisplays: () => hover.clear(),

    emitTransformerCommit: (extra: Record<string, unknown> = {}) =>
      events.emit('SELECTED_TRANSFORM_COMMIT', selection.payload(), extra),
    emitThumbnailChanged: (displays: readonly Display[], attributes?: ChangedAttributes) =>
      events.emit(
        'THUMBNAIL_CHANGED',
        displays.map(({ id }) => id),
        attributes,
      ),
  };
}
