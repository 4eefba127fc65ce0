import { createTaggedLogger } from '@/common/log';
import type { CanvasContext, CanvasDisplayConfig } from '../core/canvas-context';
import type { DisplayQueryOptions } from '../core/canvas-options';
import { layerTagsOf, rebuildLayers } from '../core/layers';
import { type DisplayQuery, resolveDisplays } from '../core/resolve-displays';
import type { GroupMap, LayerMap } from '../core/tables';
import type { Display } from '../displays/display';
import { radToDeg } from '../geometry/points';
import { SetMultiMap } from '../kit/multi-map';
import type { DisplayJSON } from '../vocab/display-json';
import { DisplayType } from '../vocab/display-types';
import { operationNoticesApi } from './text-notices';
import {
  type Attributes,
  applyTextAnchorFixup,
  keepLayersAndHeights,
  rootOf,
  type UpdateOptions,
  updateDisplayProcessParams,
  updateDisplays,
} from './update-attributes';

const log = createTaggedLogger('[canvas]');

const EVERY_DISPLAY = { scope: 'all', includeChildren: true, includeNotInteractive: true } as const;

type DisplayConfigPatch = CanvasDisplayConfig & {
  enableFill?: boolean;
  groupData?: GroupMap;
  originLayerData?: LayerMap;
  updateCanvasDisplay?: boolean;
};

/** Attributes of displays, and the settings that all displays share. */
export function attributesApi(context: CanvasContext) {
  const { changes, config, modes, scene, selection } = context;

  const updateDisplayObjectsAttributes = (attributes: Attributes, options?: UpdateOptions) =>
    updateDisplays(context, attributes, options);

  return {
    updateDisplayObjectsAttributes,
    updateDisplayProcessParams: (displays: Display[], attributes: Attributes) =>
      updateDisplayProcessParams(context, displays, attributes),
    applyTextAnchorFixup: (query: DisplayQuery) => applyTextAnchorFixup(context, query),
    ...operationNoticesApi(context),

    /**
     * For the host's panel: the selection is handled as one thing, and `angle` is its new angle, not a turn by that angle.
     */
    updateSelectedAttributes(
      attributes: Attributes,
      query: DisplayQuery = 'selected',
      { needRecord = true, isApply = true, action = null as unknown } = {},
    ): void {
      const { curPlugin } = modes.curSubEditMode ?? {};
      if (curPlugin?.updateDisplayObjectsAttributes) {
        curPlugin.updateDisplayObjectsAttributes(attributes, { displaysAsGroup: false, needRecord });
        return;
      }
      const { transformer } = selection;
      const hasAngle = typeof attributes.angle === 'number';
      const turned = hasAngle
        ? { angle: attributes.angle! - radToDeg(transformer.groupBounds.rotation) }
        : {};
      updateDisplays(
        context,
        { ...attributes, ...turned },
        {
          displayObjectsQuery: query,
          displaysAsGroup: true,
          needRecordOperationLog: needRecord,
          isApply,
          action,
        },
      );
      if (hasAngle) transformer.updateGroupBounds(0);
    },

    updateDisplayEffect: (attributes: Attributes, ids: string[], { needRecord = false, ...options } = {}) =>
      updateDisplays(context, attributes, {
        ...options,
        displayObjectsQuery: ids,
        queryOptions: EVERY_DISPLAY,
        needRecordOperationLog: needRecord,
      }),

    /** For callers that have changed displays themselves: announces and records the change. */
    displayAttrChangedEffect(
      displays: Display[],
      attributes: Attributes,
      { isApply = true, needEmit = true, needRecordOperationLog = true, action = null as unknown } = {},
    ): void {
      const effectData = { texture: !!attributes.base64 };
      const options = { isApply, action };
      const change = {
        type: 'update',
        displays,
        attributes,
        options,
        effectData,
        commit: { isApply },
      } as const;
      changes.run({ ...change, needEmit, needRecord: needRecordOperationLog }, () => {});
    },
    /** The displays with these process ids, also those inside of components. */
    getDisplayByProcessId: (processIds: readonly string[]): DisplayJSON[] =>
      scene
        .query(EVERY_DISPLAY)
        .filter(
          ({ type, processId }) =>
            type !== DisplayType.COMPONENT && !!processId && processIds.includes(processId),
        )
        .map((display) => scene.record(display)),

    /** Sets each entry's attributes as they are, except sizes and layers. */
    updateMultiObjDisplayStyle({
      needRecord = true,
      data,
    }: {
      needRecord?: boolean;
      data: { query: DisplayQuery; attr: Attributes }[];
    }): void {
      const entries = data.map(({ query, attr }) => ({ attr, displays: resolveDisplays(context, query) }));
      const displays = [...new Set(entries.flatMap((entry) => entry.displays))];
      if (displays.length === 0) return;
      changes.run({ displays, attributes: 'all', needRecord }, () => {
        for (const { attr, displays: changed } of entries) {
          for (const display of changed) display.parseJSON(attr);
          keepLayersAndHeights(changed, attr);
        }
      });
    },

    updateMultiDisplayConfig(
      entries: { id: string; config: Attributes }[],
      queryOptions?: DisplayQueryOptions,
      { needRecordOperationLog = false } = {},
    ): void {
      const scope = modes.curSubEditModeName === 'COMPONENT_EDIT' ? 'all' : 'displayLayer';
      const changed = new Set<Display>();
      const options = { ...queryOptions, scope, includeChildren: true } as const;
      const ids = entries.map(({ id }) => id);
      const found = new SetMultiMap(scene.query({ ...options, ids }), (display) => display.id);
      for (const { id, config: attributes } of entries) {
        const displays = [...found.getKey(id)];
        const updated = updateDisplays(context, attributes, {
          // A component may have replaced its parts meanwhile, so the part is looked up by its id.
          displayObjectsQuery: displays.every(({ parent }) => parent) ? displays : [id],
          queryOptions: options,
          needEmit: false,
          needRecordOperationLog,
          // When another mode or machine sets the fill, parts that the user has set differently keep their setting.
          keepsOddParts: true,
        });
        // The host stores components as a whole.
        for (const display of updated ?? []) changed.add(rootOf(display));
      }
      const records = [...changed].map((display) => scene.record(display));
      log.log('[updateMultiDisplayConfig]', records);
      if (records.length > 0) changes.announce('all', () => records);
    },

    /** Changes settings of all displays, including those that are added later. */
    updateDisplayConfig({ enableFill, ...patch }: DisplayConfigPatch): void {
      const settings: DisplayConfigPatch =
        enableFill === undefined ? patch : { ...patch, enableShowFill: enableFill };
      Object.assign(scene.groupMap, settings.groupData);
      Object.assign(scene.layerMap, settings.originLayerData);
      config.displayConfig = settings;
      if (settings.updateCanvasDisplay === false) return;
      // Skips settings that are meant for new displays only, such as the layer that the user draws on.
      for (const display of scene.query()) display.parseJSON(settings);
    },
    updateLayerMapByInteractiveElements(): void {
      const create = (tag: string, order: number) => ({
        name: scene.layerNames[tag] ?? tag,
        order,
        visible: true,
      });
      scene.layerMap = rebuildLayers(scene.layerMap, layerTagsOf(scene.all()), create);
    },
  };
}
