/*
 * Exposes the scene's tables, the toolbar's state and the shared settings through one object. The
 * tables are read from and written to the scene on every access, so no copy can go stale. Other
 * settings belong to `globalManager` or the curve settings, outside this canvas's own context.
 */
import { globalManager } from '../displays/global-manager';
import {
  type AdjustableCurveSettings,
  getGlobalCurveSettings,
  setGlobalCurveSettings,
  withGlobalCurveSettings,
} from '../geometry/curve-settings';
import type { CanvasContext } from './canvas-context';
import { canCombine } from './selected-data';
import type { GroupMap, LayerMap } from './tables';

/** Layers, groups and settings, for hosts and extensions to read and replace. */
export function stateApi({ config, history, options, scene, selection, view }: CanvasContext) {
  return {
    canvasOptions: options,
    configManager: config,

    get layerMap(): LayerMap {
      return scene.layerMap;
    },
    // Swaps the whole table without merging. Displays keep their present visibility until
    // `scene.refreshAttributes` runs.
    set layerMap(layers: LayerMap) {
      scene.layerMap = layers;
    },
    getLayerMapData: () => scene.layerMap,
    updateLayerMapData(layers: LayerMap): void {
      scene.layerMap = layers;
    },
    get layerNamesRecord(): Record<string, string> {
      return scene.layerNames;
    },
    set layerNamesRecord(names: Record<string, string>) {
      scene.layerNames = names;
    },
    getLayerNamesRecordData: () => scene.layerNames,
    get groupMap(): GroupMap {
      return scene.groupMap;
    },
    // As with layers, this alone doesn't update the displays' visibility or locks.
    set groupMap(groups: GroupMap) {
      scene.groupMap = groups;
    },

    /** The state that the host's toolbar shows. */
    get currentState() {
      // Worked out anew on each read, so a host has to read it again after a change. The content
      // size is the world without its padding: 300 wide with 10 left and 20 right gives 270. The
      // fields of `selection.data()` are spread last and win over fields of the same name.
      const { worldPadding, worldWidth, worldHeight } = view;
      return {
        hasBackground: !!view.backgroundSprite,
        backgroundVisible: view.isBackgroundVisible,
        scaled: view.zoom,
        enableCombine: canCombine(selection.displays),
        enableMoveBack: false,
        enableMoveForward: false,
        enableRedo: history.canRedo,
        enableUndo: history.canUndo,
        enableSelectElements: selection.area.selects,
        viewportWidth: worldWidth,
        viewportHeight: worldHeight,
        viewportContentWidth: worldWidth - worldPadding.left - worldPadding.right,
        viewportContentHeight: worldHeight - worldPadding.top - worldPadding.bottom,
        viewportWorldPadding: worldPadding,
        isMultiSelectMode: selection.isMulti,
        ...selection.data(),
      };
    },
    getConfig: () => ({ viewportConfig: { worldWidth: view.worldWidth, worldHeight: view.worldHeight } }),
    updatePointerConfig: config.setPointer.bind(config),

    // Changes the shared object in place, so everyone who holds `globalManager.config` sees the
    // new values. Fields that `patch` doesn't name stay.
    updateGlobalConfig(patch: Record<string, unknown>): void {
      Object.assign(globalManager.config, patch);
    },
    // Hands out the live object, not a copy; writing to it changes the settings.
    getGlobalConfig: () => globalManager.config,

    getGraphicsCurves: getGlobalCurveSettings,
    setGraphicsCurves: setGlobalCurveSettings,
    // Takes the work as a function, so that the settings can be tied to that call; its result is
    // passed through.
    changeGraphicsCurvesFor: <T>(work: () => T, settings: AdjustableCurveSettings) =>
      withGlobalCurveSettings(work, settings),
  };
}
