/*
 * Maps selection requests to handlers that read or change the context's selection. SELECT and
 * SELECT_REMOVE set it directly through show, whereas SELECTION_EXEC_SELECT uses select and so
 * leaves the decision to an active sub-edit mode.
 */
import { requestTable } from '../core/canvas-request';
import type { Display } from '../displays/display';
import { pointsRect } from '../geometry/rects';
import type { Point } from '../geometry/types';
import { getDisplaysInSelectionRect } from './picking';
import { selectWithGroups } from './units';

export const selectionRequests = requestTable({
  SELECT: {
    run({ selection }, displays: Display[]) {
      selection.show(displays);
    },
  },
  SELECT_REMOVE: {
    run({ selection }, displays: Display[]) {
      // Compares by object identity, so displays that aren't selected have no effect here.
      selection.show(selection.displays.filter((display) => !displays.includes(display)));
    },
  },
  SELECTION_EXEC_SELECT: {
    run({ selection }, { obj, withGroup = true }: { obj?: Display; withGroup?: boolean }) {
      if (!obj) {
        selection.select([]);
        return;
      }
      // Without withGroup there are no targets to complete a group from, and the empty tag list
      // below also clears tags left from before.
      const { displays, groupTags } = selectWithGroups([obj], withGroup ? selection.targets() : []);
      selection.select(displays, withGroup ? groupTags : []);
    },
  },
  CUR_SELECT_ELES: {
    run: ({ selection }) => [...selection.displays],
  },
  SEL_REGIONAL_ELEMENTS: {
    run(context, { startPoint, endPoint }: { startPoint: Point; endPoint: Point }) {
      // Corners may come in any order, as pointsRect builds the rectangle from both points.
      const targets = context.selection.targets({ excludeHidden: true, excludeLock: true });
      return getDisplaysInSelectionRect(context, pointsRect([startPoint, endPoint]), targets);
    },
  },
});
