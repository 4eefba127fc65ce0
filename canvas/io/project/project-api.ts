/*
 * Builds the object through which the host saves, loads and fills one canvas. Many methods only
 * bind the context to a function of a neighbouring module. The template import, the splitting of
 * components and the new text are put together here, each inside one change, so that a single undo
 * can take it back. A closure holds the project state, which an export reads and an import
 * replaces or extends. Adding a template or a text first ends the running edit, as placing works
 * on the selection by default.
 */
import { createTaggedLogger } from '@/common/log';
import { isWaiting } from '../../commands/compound-paths';
import { importRecords } from '../../commands/paste';
import type { CanvasContext } from '../../core/canvas-context';
import { resolveWhole } from '../../core/end-edit';
import { removeDisplays } from '../../core/remove-displays';
import { type DisplayQuery, resolveDisplays } from '../../core/resolve-displays';
import type { Display } from '../../displays/display';
import { createDisplayFn } from '../../displays/factory';
import type { Point } from '../../geometry/types';
import { createGroupByZOrder } from '../../selection/groups';
import type { DisplayJSON, DisplayPatch } from '../../vocab/display-json';
import { DisplayType } from '../../vocab/display-types';
import { hideWithGroup, isComposed, releasedRecords } from '../output-displays';
import { watchCall } from '../repeated-calls';
import type { LoaderOptions } from '../svg/loaders';
import { centerRotateBounds } from './display-angles';
import {
  loadResource,
  loadResources,
  type Resource,
  type ResourceOptions,
  replaceWithResources,
} from './load-resources';
import { type PlaceOptions, placeDisplay } from './place-display';
import {
  displayRecords,
  exportProject,
  importProject,
  type ProcessConfigMap,
  type ProjectExportOptions,
  type ProjectImportOptions,
  type ProjectRecord,
  type ProjectState,
} from './project-record';
import { separateInks } from './separate-inks';
import { uprightData } from './upright-displays';

const log = createTaggedLogger('[canvas]');

type Outlined = Display & { getRealPoints?(container: unknown): Point[][] };

/** Saves and loads whole canvases for the host, and adds other content to a canvas. */
export function projectApi(context: CanvasContext) {
  const { changes, history, modes, scene, selection, services, view } = context;
  // One object per call of projectApi. The accessors, exportProject and importProject share it, so
  // settings that arrive with a project are part of the next export.
  const state: ProjectState = { processConfigs: {} };

  return {
    // Returns the live object, not a copy, so a change made to it goes into the next export.
    // Project records exported earlier are copies and stay as they are.
    get displayProcessConfigMap(): ProcessConfigMap {
      return state.processConfigs;
    },
    set displayProcessConfigMap(configs: ProcessConfigMap) {
      state.processConfigs = configs;
    },

    exportCanvasJSON(options?: { texture: boolean }): DisplayJSON[] {
      watchCall('exportCanvasJSON', services.now());
      log.info('此接口只能导出画布的对象的显示数据');
      // Without options the pictures are included, because displayRecords then falls back to
      // texture: true. The records run from the top display to the bottom one.
      return displayRecords(context, options);
    },
    exportCanvasProjectJSON(options?: ProjectExportOptions): ProjectRecord {
      watchCall('exportCanvasProjectJSON', services.now());
      return exportProject(context, state, options);
    },
    importCanvasProjectJSON: (project: ProjectRecord<DisplayPatch>, options?: ProjectImportOptions): void =>
      importProject(context, state, project, options),
    /** Makes the present state the one at which undo ends. */
    updateInitLog: (): void => history.record(scene.query(), {}, { needRecord: false }),

    importCanvasJSONAsTemplate({
      canvasData,
      placeOption,
    }: {
      canvasData: { displays: DisplayPatch[] };
      placeOption: PlaceOptions & { onCreateNewId?(newId: string, oldId: string): void };
    }) {
      const { onCreateNewId, needRecord } = placeOption;
      // Returns before the edit is ended, so an empty template leaves edit, selection and undo
      // steps alone. Further on, placeDisplay would move whatever happens to be selected.
      if (!canvasData.displays?.length) return [];
      // The import records nothing itself, as the surrounding change covers importing, grouping
      // and placing together. Every display gets a new id, and onCreateNewId tells the caller
      // which old id it replaces.
      const own = { createNewID: true, onCreateNewId, ignoreUpdateZOrder: true, needRecord: false };
      // An edit has a selection of its own, so it is ended before the template is grouped and placed as the selection.
      modes.finishCurMode();
      return changes.run({ type: 'add', needRecord }, () => {
        const records = importRecords(context, canvasData.displays, own);
        // Has to be read after the import, when the selection consists of the template's displays.
        const { displays } = selection;
        // Moved to the top: whatever order the template says, the design must not cover it.
        const tag = createGroupByZOrder(context, displays);
        scene.renumber();
        selection.select(displays, [tag]);
        // Unless placeOption has a query, this places the selection, so the new group must have
        // been selected before.
        placeDisplay(context, placeOption);
        return records;
      });
    },

    /** Turns the parts of components into displays of their own, in one step. */
    explodeComponent({ query = 'selected' }: { query?: DisplayQuery } = {}): DisplayJSON[] {
      const components = resolveWhole(context, query)
        .filter(isComposed)
        .filter((component) => !isWaiting(component));
      // With nothing to split, no change is started.
      if (components.length === 0) return [];
      // Filled inside the change. The change gets its displays as a function, because the new ids
      // exist only once the parts have been imported.
      let ids: string[] = [];
      changes.run({ type: 'add', displays: () => scene.query({ ids }) }, () => {
        // The parts are read while their components are still on the canvas. Parts of a component
        // that its group hides are hidden themselves.
        const records = components.flatMap((component) =>
          hideWithGroup(releasedRecords(component, view), scene.groupMap[component.groupTag]),
        );
        removeDisplays(context, components, {});
        const options = { createNewID: true, ignoreUpdateZOrder: true, returnType: 'id' } as const;
        // With returnType 'id' the import returns ids instead of records, hence the cast.
        ids = importRecords(context, records, options) as string[];
        scene.renumber();
      });
      // Recorded after the renumbering, so the returned records carry the final stacking order.
      return scene.query({ ids }).map((display) => scene.record(display));
    },

    exportDisplayNonRotationData: ({ query }: { query: DisplayQuery }) =>
      resolveDisplays(context, query).map((display) => uprightData(context, display)),
    getDisplayCenterRotateBoundsInfo: ({ query }: { query: DisplayQuery }) =>
      resolveDisplays(context, query).map((display) => centerRotateBounds(context, display)),
    // A display without getRealPoints gives undefined, so the result still has one entry for each
    // resolved display.
    getDisplayPoints: ({ ids }: { ids: readonly string[] }) =>
      resolveDisplays(context, ids).map((display: Outlined) => display.getRealPoints?.(view)),

    loadResToViewport: (name: string, loaderOptions: LoaderOptions, options?: ResourceOptions) =>
      loadResource(context, name, loaderOptions, options),
    loadMultiResToViewport: (resources: readonly Resource[]) => loadResources(context, resources),
    replaceDisplayWithNewRes: (request: { originIds: readonly string[]; resArr: readonly Resource[] }) =>
      replaceWithResources(context, request),
    placeDisplay: (options?: PlaceOptions) => placeDisplay(context, options),
    addTextToViewport(options: PlaceOptions = {}, record: DisplayPatch = {}): void {
      modes.finishCurMode();
      const text = createDisplayFn(DisplayType.TEXT, record);
      if (!text) return;
      // The caller's needRecord goes to this change and, within the options, to placeDisplay.
      // Without a query the latter places the selection, so the text must be selected once it is
      // added.
      changes.run({ type: 'add', displays: [text], needRecord: options.needRecord }, () => {
        scene.add([text]);
        placeDisplay(context, options);
      });
    },
    separateKSprite: (
      id: string,
      mode: string,
      layers: Parameters<typeof separateInks>[3],
      options?: Parameters<typeof separateInks>[4],
    ) => separateInks(context, id, mode, layers, options),
  };
}
