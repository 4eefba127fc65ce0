/*
 * Builds the methods that move, flip, align, scale and fit displays, all working on one canvas
 * context. Moving and flipping go to the selection's transformer and end with its commit. Scaling
 * and fitting first resolve a query to displays, then do their work inside a change run that can
 * record it. Matrices can also be applied outside such a run, and then the transformer's box must
 * be brought up to date separately.
 */
import type { CanvasContext } from '../core/canvas-context';
import type { TransformerOptions } from '../core/canvas-transformer';
import type { EffectData, RecordType } from '../core/operation-record';
import { type DisplayQuery, resolveDisplays } from '../core/resolve-displays';
import type { Display } from '../displays/display';
import type { Transformed } from '../displays/display-tree';
import { setTransformFromMatrix } from '../displays/transforms';
import { multiplyMatrices } from '../geometry/matrix';
import type { Matrix } from '../geometry/types';
import type { OperationRecordType } from '../vocab/events';
import { type AlignType, SubEditMode } from '../vocab/tools';
import { alignCommand, alignSelection } from './align';
import { LayerOrderChanger } from './layer-order-changer';
import { type FitOptions, fitWithinBox, type ScaleOptions, scaleDisplaysAboutAnchor } from './scale-together';
import { updateDisplays } from './update-attributes';

/**
 * The two halves work independently. The record half does nothing without needRecord, and the
 * selected half does nothing without autoSelected.
 */
interface EffectAction {
  record?: {
    needRecord?: boolean;
    displays?: Display[];
    type?: RecordType;
    effectData?: EffectData;
  };
  selected?: { autoSelected?: boolean; displays?: Display[] };
}

/** The selection's place, size and angle. */
export function arrangeApi(context: CanvasContext) {
  const { changes, modes, scene, selection, view } = context;
  const { transformer } = selection;
  // A missing or empty list stands for the result of the scene's query, not for no displays. A
  // given list is copied, so later changes to the result leave the caller's list alone.
  const displaysOf = (displays: readonly Display[] = []) =>
    displays.length > 0 ? [...displays] : scene.query();

  return {
    transformer,
    /** Also aligns nodes of a path, which are no displays of the design. */
    alignController: alignCommand,
    /** Changes the order of single displays. For the selection with its groups, use `changeSelectedLayer`. */
    layerManager: new LayerOrderChanger(),

    align: (type: AlignType) => alignSelection(context, type),

    translateSelected(offset: { deltaX?: number; deltaY?: number }): void {
      const { curPlugin } = modes.curSubEditMode ?? {};
      // This comes before the check for an empty selection, so the plugin can move its own things
      // while no display is selected. It bypasses the transformer's commit, hence the step here.
      if (modes.curSubEditModeName === SubEditMode.VECTOR_EDITOR && curPlugin?.translateSelected) {
        curPlugin.translateSelected(offset);
        changes.step('matrix');
        return;
      }
      if (selection.displays.length === 0) return;
      transformer.translateSelected(offset);
      transformer.commit();
    },

    flipSelected({ flipX = false, flipY = false }: { flipX?: boolean; flipY?: boolean } = {}): void {
      // Without a direction or a selection it stops before the commit, so an empty call commits
      // nothing.
      if ((!flipX && !flipY) || selection.displays.length === 0) return;
      transformer.flipSelected({ flipX, flipY });
      transformer.commit();
    },

    updateLockAspectRatio(): boolean {
      // Read before the update, because the new value is the opposite of the transformer's present
      // one. The same value is returned to the caller.
      const lockRatio = !transformer.lockAspectRatio;
      updateDisplays(context, { lockRatio }, { displaysAsGroup: true });
      return lockRatio;
    },
    updateTransformHandleMode: (mode: string) => transformer.changeMode(mode),
    updateTransformerConfig: (config: Partial<TransformerOptions>) => transformer.updateOptions(config),
    updateOptions({ transformerConfig }: { transformerConfig?: Partial<TransformerOptions> }): void {
      if (transformerConfig) transformer.updateOptions(transformerConfig);
    },
    updateSelectorConfig({ active }: { active?: boolean }): void {
      // Compares with undefined so that false still gets through and switches the area off.
      if (active !== undefined) selection.area.isActive = active;
    },

    scaleDisplayObjects({
      query = 'selected',
      willRecord = true,
      ...options
    }: ScaleOptions & { query?: DisplayQuery; willRecord?: boolean }): void {
      const displays = resolveDisplays(context, query);
      // Without a scale there is nothing to apply, so no change run is started.
      if (displays.length === 0 || !options.scale) return;
      changes.run({ displays, attributes: 'scale', needRecord: willRecord }, () =>
        scaleDisplaysAboutAnchor(view, displays, options),
      );
    },
    fitObjsWithinBox({
      query = 'selected',
      willRecord = true,
      ...options
    }: FitOptions & { query?: DisplayQuery; willRecord?: boolean } = {}): void {
      const displays = resolveDisplays(context, query);
      if (displays.length === 0) return;
      changes.run({ displays, attributes: 'scale', needRecord: willRecord }, () =>
        fitWithinBox(view, displays, options),
      );
    },

    /** Each matrix is applied after the display's own one, in the coordinates of its container. */
    updateDisplaysMatrix(
      query: DisplayQuery,
      matrices: readonly (Matrix & { displayId: string })[],
      { needRecord = false, autoSelected = false } = {},
    ): void {
      const displays = resolveDisplays(context, query);
      // If two matrices name the same display, the later one wins. Displays without a matrix are
      // skipped below, though they still count for the record and for autoSelected.
      const byId = new Map(matrices.map((matrix) => [matrix.displayId, matrix]));
      const work = () => {
        for (const display of displays as Transformed[]) {
          const matrix = byId.get(display.id);
          if (!matrix) continue;
          // The product below reads localTransform, so it must first reflect the display's present
          // place. For a display that is only moved to x 5, a matrix with a = 2 and tx = 10 gives
          // 2 × 5 + 10 = 20; with the factors swapped it would be 15.
          display.updateLocalTransform();
          setTransformFromMatrix(display, multiplyMatrices(matrix, display.localTransform));
          display.transformCommit?.('matrix');
        }
      };
      if (needRecord) changes.run({ displays, attributes: 'matrix', transform: 'matrix' }, work);
      else work();
      // Displays of the present selection may have moved, so its box is computed again unless the
      // selection is replaced.
      if (autoSelected) selection.select(displays);
      else transformer.updateGroupBounds();
    },

    execEffectAction({ record, selected }: EffectAction): void {
      if (record?.needRecord) {
        const { type, effectData } = record;
        const displays = displaysOf(record.displays);
        // The work is empty: the run only records the displays with the given type and effect
        // data, and emits nothing.
        changes.run({ displays, type: type as OperationRecordType, effectData, needEmit: false }, () => {});
      }
      if (selected?.autoSelected) selection.select(displaysOf(selected.displays));
    },
  };
}
