/*
 * Offers array copies, component wrapping and shape matches as one set of methods on a canvas
 * context. Array copies take two calls, a preview and a finish, which share state; the others do
 * their work in a single call.
 */
import type { BatchCreateType, LinearOptions, RadialOptions } from '../components/batch-creator';
import type { ComponentOperation, ComponentProps } from '../components/component-record';
import type { CanvasContext } from '../core/canvas-context';
import type { DisplayJSON, DisplayPatch } from '../vocab/display-json';
import { ArrayCopies } from './array-copies';
import { wrapInComponent } from './batch-component';
import { addShapeMatches, shapeMatchData } from './shape-match';

/** Makes many displays from a few. */
export function batchApi(context: CanvasContext) {
  // One instance serves both calls, because it remembers the hidden originals and the edit mode
  // between preview and finish.
  const arrays = new ArrayCopies(context);

  function addShapeMatchResult(
    items: readonly (DisplayPatch | DisplayPatch[])[],
    perItem: true,
    options?: { needEmit?: boolean; needRecord?: boolean },
  ): DisplayJSON[][];
  function addShapeMatchResult(
    items: readonly (DisplayPatch | DisplayPatch[])[],
    perItem?: false,
    options?: { needEmit?: boolean; needRecord?: boolean },
  ): DisplayJSON[];
  function addShapeMatchResult(
    items: readonly (DisplayPatch | DisplayPatch[])[],
    perItem = false,
    options = {},
  ): DisplayJSON[] | DisplayJSON[][] {
    const records = addShapeMatches(context, items, options);
    // Two items with two and one records give [[r1, r2], [r3]] per item, and [r1, r2, r3]
    // otherwise. The overloads tie the return type to this flag.
    return perItem ? records : records.flat();
  }

  return {
    batchCreate: arrays.creator,
    /** Previews the selection's copies, until `finishBatchCreate` takes or drops them. */
    batchCreateOnTemp: (kind: BatchCreateType, params: LinearOptions | RadialOptions) =>
      arrays.preview(kind, params),
    // Called without arguments it cancels: the copies are dropped and the originals shown again.
    finishBatchCreate: (isCancelled = true, isGrouped = false) => arrays.finish(isCancelled, isGrouped),
    batchComponent: (content: { props: ComponentProps; operations: ComponentOperation[] }) =>
      wrapInComponent(context, content),
    getShapeMatchData: () => shapeMatchData(context),
    addShapeMatchResult,
  };
}
