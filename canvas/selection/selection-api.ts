/*
 * Forms the selection part of the canvas interface over the shared selection state. Reads hand out
 * copies or live values, while changes go through selection.select, which lets an active sub-edit
 * mode take over. Group handling is delegated: whole groups are completed or toggled by the unit
 * functions, and creating or breaking groups takes displays that were first resolved from ids or
 * queries. The picking methods are merged into the same object.
 */
import type { CanvasContext } from '../core/canvas-context';
import { resolveDisplays } from '../core/resolve-displays';
import type { Display } from '../displays/display';
import type { Point } from '../geometry/types';
import { breakGroup, createGroup, createGroupByZOrder, isWholeGroup } from './groups';
import { pickingApi } from './picking-api';
import { selectAreaElements } from './select';
import { selectionUnits, selectWithGroups, toggleUnit } from './units';

/** Displays by their group's tag. */
type GroupIndex = ReadonlyMap<string, readonly Display[]>;

export function selectionApi(context: CanvasContext) {
  const { scene, selection } = context;

  // Without the check for an empty tag, a search for '' would match all displays that have an
  // empty tag.
  const getElementsByGroupTag = (tag: string, displays: readonly Display[] = selection.targets()) =>
    tag ? displays.filter(({ groupTag }) => groupTag === tag) : [];
  // The result has at least one entry, the display itself. An index passed as groups spares the
  // scan of all targets; a tag it lacks is still looked up there.
  function findSameGroupElements(display: Display, groups?: GroupIndex): readonly Display[] {
    const members = groups?.get(display.groupTag) ?? getElementsByGroupTag(display.groupTag);
    return members.length > 0 ? members : [display];
  }

  // The accessors read the live selection on each use. Spreading or destructuring this object
  // would copy the values of that moment and lose the setters.
  return {
    get selected(): Display[] {
      return [...selection.displays];
    },
    set selected(displays: Display[]) {
      // No tags are passed, so the current group tags stay unless the new list is empty.
      selection.select(displays);
    },
    get selectedGroupTags(): string[] {
      return [...selection.groupTags];
    },
    get lastSelectedKey(): string {
      return selection.lastKey;
    },
    get isMultiSelectMode(): boolean {
      return selection.isMulti;
    },
    set isMultiSelectMode(isMulti: boolean) {
      selection.isMulti = isMulti;
    },

    executeSelect: (displays: Display[], groupTags?: string[]) => selection.select(displays, groupTags),
    clearSelected: () => selection.select([]),
    selectSpecDisplays(ids: string[]): void {
      // The explicit empty list clears the group tags, which leaving it out would not do.
      selection.select(resolveDisplays(context, ids), []);
    },
    /** With `withShift`, the other displays are later aligned to the last one. */
    updateSelectedByIds(ids: string[] = [], groupTags: string[] = [], withShift = false): void {
      selection.isPickedOneByOne = withShift;
      const options = { scope: 'all', ids, includeChildren: true, includeNotInteractive: true } as const;
      // The map puts the results into the order of ids, whatever order the query gives. Unknown
      // ids drop out: with x unknown, ['b', 'x', 'a'] gives b and then a.
      const found = new Map(scene.query(options).map((display) => [display.id, display]));
      selection.select(
        ids.flatMap((id) => found.get(id) ?? []),
        groupTags,
      );
    },
    getSelectedData: selection.data.bind(selection),
    getSelectedObjsAndGroups: () => selectionUnits(selection.displays, selection.groupTags),
    getSelectionActiveTargets: selection.targets.bind(selection),

    /** Hidden and locked displays are included only on request. But a group is always selected as a whole. */
    selectAll({ includeLock = false, includeHidden = false } = {}): void {
      const { curSubEditMode } = context.modes;
      // A mode with its own selectAll decides alone; the two flags don't reach it.
      if (curSubEditMode?.selectAll) {
        curSubEditMode.selectAll();
        return;
      }
      const isAllowed = ({ visible, enableTransform }: { visible: boolean; enableTransform: boolean }) =>
        (visible || includeHidden) && (enableTransform || includeLock);
      const targets = selection.targets();
      // Both the display and its group's entry have to pass, so a hidden group keeps its visible
      // members out. A display without an entry is simply tested twice.
      const hits = targets.filter(
        (display) => isAllowed(display) && isAllowed(scene.groupMap[display.groupTag] ?? display),
      );
      // Gets the unfiltered targets, so that a group caught through one member can be completed
      // with its locked or hidden ones.
      const { displays, groupTags } = selectWithGroups(hits, targets);
      selection.select(displays, groupTags);
    },

    /** Returns the displays after adding or removing this one with its group. The caller has to select them. */
    invertSelect(
      display: Display,
      displays: readonly Display[] = selection.displays,
      groups?: GroupIndex,
    ): Display[] {
      const current = { displays: [...displays], groupTags: [...selection.groupTags], lastKey: '' };
      const next = toggleUnit(current, display, findSameGroupElements(display, groups));
      // Stored at once although the displays are only returned. A following select without tags
      // keeps this value.
      selection.groupTags = next.groupTags;
      // The toggle starts with an empty key, so an empty result means that no new one was set and
      // the previous key stays.
      selection.lastKey = next.lastKey || selection.lastKey;
      return next.displays;
    },
    findSameGroupElements,
    /** Returns whether `seen` already has the display's tag, and adds it. */
    existDuplicateGroupTag({ groupTag }: Display, seen: Set<string>): boolean {
      const isKnown = seen.has(groupTag);
      // Empty tags are not recorded, so displays without a group don't count as duplicates of each
      // other.
      if (groupTag) seen.add(groupTag);
      return isKnown;
    },
    /** Whether a drag that begins on an empty place selects displays. */
    get enableSelectElements(): boolean {
      return selection.area.selects;
    },
    setEnableSelectElements(isEnabled: boolean): void {
      selection.area.selects = isEnabled;
    },
    // Handles and wireframe are switched together; the selection itself doesn't change.
    setEnableTransformer: (isEnabled: boolean) =>
      selection.transformer.updateOptions({ handleEnabled: isEnabled, wireframeEnabled: isEnabled }),

    selectAreaElements: (start: Point, end: Point, isAdded?: boolean) =>
      selectAreaElements(context, start, end, isAdded),
    getElementsByGroupTag,
    ...pickingApi(context),

    isSelectGroup: (displays: readonly Display[] = selection.displays) => isWholeGroup(context, displays),
    createGroup(query: string | (Display | string)[] = 'selected', needRecord = true, autoSelected = true) {
      return createGroup(context, resolveDisplays(context, query), { needRecord, autoSelected });
    },
    /** Numbers the displays from 1, from the bottom up. */
    refreshDisplayListZOrder: () => scene.renumber(),
    createGroupByZOrder: (displays: readonly Display[] = [], base?: number) =>
      createGroupByZOrder(context, displays, base),
    breakGroup(
      displays: (Display | string)[] = [...selection.displays],
      options?: { needEmit?: boolean; needRecord?: boolean },
    ): void {
      breakGroup(context, resolveDisplays(context, displays), options);
    },
  };
}
