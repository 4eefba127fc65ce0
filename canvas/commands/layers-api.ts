/*
 * Binds the layer commands to one canvas context and offers them as a single object of methods.
 * Most of the work is done by the imported commands; what is added here are defaults, the lookup
 * of ids and the translation of positional arguments into named options. Trees are read through
 * `readFinishedDesign`. Creating the object also subscribes to the selection event, so that the
 * handles follow the lock state of whatever is selected.
 */
import type { CanvasContext } from '../core/canvas-context';
import type { DisplayQueryOptions } from '../core/canvas-options';
import { orderAddedDisplays } from '../core/display-order';
import { readFinishedDesign } from '../core/finished-design';
import type { GroupEntry, GroupMap } from '../core/tables';
import type { Display } from '../displays/display';
import type { DisplayPatch } from '../vocab/display-json';
import { DisplayType } from '../vocab/display-types';
import type { LayerOrderAction } from '../vocab/tools';
import { changeSelectedLayer, placeDisplays } from './layer-order';
import {
  editGroup,
  isEnableTransform,
  membersOf,
  notifyVisible,
  refreshLockStyle,
  setGroupAttributes,
  showInvisible,
  toggleState,
} from './layer-states';
import { componentParts, displayItem, mergeGroups, treeOf } from './layer-tree';
import { addCopies, type ImportOptions, importRecords, pasteRecords } from './paste';

type RefreshOptions = Parameters<CanvasContext['scene']['refreshAttributes']>[1];

/** Groups, visibility, locks and the order, as a layer panel works with them; and the clipboard. */
export function layersApi(context: CanvasContext) {
  const { scene, selection } = context;
  const find = (ids: readonly string[]) => scene.query({ scope: 'all', ids });
  // Whether the handles show a lock depends on the selection, so it is worked out again after each
  // selection event.
  context.events.on('SELECT_OBJECT', () => refreshLockStyle(context));
  const tree = (options?: DisplayQueryOptions) =>
    readFinishedDesign(context, () => treeOf(context, scene.query(options)));
  // By default both states are worked out anew without a value, so the displays keep their own
  // switches. The handles are updated only if the lock is among the options.
  const refresh = (displays: readonly Display[], options: RefreshOptions = { visible: {}, lock: {} }) => {
    scene.refreshAttributes(displays, options);
    if (options.lock) refreshLockStyle(context);
  };

  return {
    getGroupMap: () => scene.groupMap,
    // Holds copies of the entries, so that writing to the result doesn't reach the scene's own.
    // Selected tags without an entry are left out.
    getPasteGroupMap: (): GroupMap =>
      Object.fromEntries(
        selection.groupTags.flatMap((tag) => {
          const entry = scene.groupMap[tag];
          return entry ? [[tag, { ...entry }]] : [];
        }),
      ),
    getSelectedGroupTags: () => [...selection.groupTags],
    addGroupMapItem: (tag: string) => scene.setGroup(tag),
    clearGroupMap: () => scene.dropUnusedGroups(),
    // Applies the attributes directly. `editGroupById` wraps the same step in a change, and tells
    // the plugins before and after it if `visible` is among the attributes.
    setGroupMapAttributesById: (tag: string, attributes: Partial<GroupEntry>) =>
      setGroupAttributes(context, tag, attributes),
    editGroupById: (tag: string, attributes: Partial<GroupEntry>) => editGroup(context, tag, attributes),

    refreshDisplaysAttr: refresh,
    // Without a value, only the effect of the group and layer is worked out again. A value also
    // sets the displays' own switch.
    refreshVisibleState: (displays = selection.displays, value?: boolean) =>
      refresh(displays, { visible: { value } }),
    refreshLockState: (displays = selection.displays, value?: boolean) =>
      refresh(displays, { lock: { value } }),
    showInvisible: () => showInvisible(context),
    // Left out, `displays` falls back to the selection, and groups selected as a whole are
    // switched by their group's entry.
    toggleVisibleState: (displays?: readonly Display[], isById?: boolean) =>
      toggleState(context, 'visible', displays, isById),
    toggleLockState: (displays?: readonly Display[], isById?: boolean) =>
      toggleState(context, 'locked', displays, isById),
    // Switches the displays themselves, even if their group is selected as a whole. Returns the
    // new state: if one of two displays is hidden, both are shown and the result is true. If no id
    // is found, the result is false.
    toggleVisibleStateByIds: (ids: readonly string[]) => toggleState(context, 'visible', find(ids), true),
    toggleLockStateByIds: (ids: readonly string[]) => toggleState(context, 'locked', find(ids), true),
    refreshLockStyle: () => refreshLockStyle(context),
    isEnableTransform: (displays?: readonly Display[]) => isEnableTransform(context, displays),
    // Only sends the message. The group and its members stay as they are.
    notifyVisibleChangedToPlugin(tag: string, attributes: Partial<GroupEntry>): void {
      if ('visible' in attributes) notifyVisible(context, membersOf(context, tag), attributes.visible);
    },
    /** Sets attributes without redrawing, announcing or recording anything. */
    updateOriginDisplayAttributes({
      displayIds,
      attrs,
    }: {
      displayIds: string[];
      attrs: DisplayPatch;
    }): void {
      // Children and displays that aren't interactive are included, so that any display can be
      // reached by its id.
      const every = { scope: 'all', includeChildren: true, includeNotInteractive: true } as const;
      for (const display of scene.query({ ...every, ids: displayIds })) Object.assign(display, attrs);
    },

    updateAllDisplaysOrder(isSkipped = false): void {
      if (isSkipped) return;
      orderAddedDisplays(scene.query(), selection.displays, selection.groupTags);
      scene.renumber();
    },
    // Without a target the displays go on top, else below the target and its group, or into that
    // group if `isJoining` is set. If b and c are a group in abcde, placing e and d at c gives
    // adebc.
    updateDisplaysZOrderAfterZOrder: (
      ids: readonly string[],
      targetId?: string,
      isJoining = false,
      isKeeping = false,
      isAbove = false,
    ) => placeDisplays(context, ids, targetId, { isJoining, isKeeping, isAbove }),
    changeSelectedLayer: (action: LayerOrderAction, needRecord?: boolean) =>
      changeSelectedLayer(context, action, needRecord),

    importCopyPasteData: (records: readonly DisplayPatch[], options?: Parameters<typeof pasteRecords>[2]) =>
      pasteRecords(context, records, options),
    addDisplayToContainerByCopyPasteData: (
      records: readonly DisplayPatch[],
      createNewGroupTag?: boolean,
      pasteGroupMap?: GroupMap,
      groupTags?: readonly string[],
      ignoreUpdateZOrder?: boolean,
    ) => addCopies(context, records, { createNewGroupTag, pasteGroupMap, groupTags, ignoreUpdateZOrder }),
    importDisplayJSON: (records: readonly DisplayPatch[], options?: ImportOptions) =>
      importRecords(context, records, options),

    // A flat list in the given order, without groups or selection flags. `elementsToTreeJson`
    // sorts from the top down and merges groups.
    getTreeNodesJson: (displays: readonly Display[]) => displays.map(displayItem),
    mergeGroups: (items: Parameters<typeof mergeGroups>[1], options?: Parameters<typeof mergeGroups>[2]) =>
      mergeGroups(context, items, options),
    elementsToTreeJson: (displays: readonly Display[]) => treeOf(context, displays),
    exportCanvasJSONTree: ({ queryOpts }: { queryOpts?: DisplayQueryOptions } = {}) => tree(queryOpts),
    // Both halves use the same query, so the parts belong to components that the query for the
    // tree also finds.
    exportCanvasJSONTreeWithComponent: ({ queryOpts }: { queryOpts?: DisplayQueryOptions } = {}) => ({
      treeData: tree(queryOpts),
      componentData: readFinishedDesign(context, () =>
        componentParts(scene.query(queryOpts).filter(({ type }) => type === DisplayType.COMPONENT)),
      ),
    }),
    exportComponentMap: componentParts,
    getTreeNodesJsonByGroupTag: (tag: string) => membersOf(context, tag).map(displayItem),
    /** What lay under the pointer at the last press of the right button, for the context menu. */
    exportPenetrableJSONTree: () => treeOf(context, context.hover.penetrable),
  };
}
