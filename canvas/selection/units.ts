import { byOrder } from '../core/display-order';
import { isGroupTag } from '../core/tables';
import type { Display } from '../displays/display';

/** Displays that are handled as one: a single display, or the members of a group. */
export type Unit = Display | Display[];

/** Joins the members of the given groups to one unit each, at the place of the group's first display. */
export function selectionUnits(displays: readonly Display[], groupTags: readonly string[]): Unit[] {
  const tags = new Set(groupTags);
  const groups = new Map<string, Display[]>();
  const units: Display[][] = [];
  for (const display of displays) {
    const members = tags.has(display.groupTag) ? groups.get(display.groupTag) : undefined;
    if (members) {
      members.push(display);
      continue;
    }
    const unit = [display];
    groups.set(display.groupTag, unit);
    units.push(unit);
  }
  return units.map((unit) => (unit.length === 1 ? unit[0]! : unit));
}

/** By group, in the order of their first members. */
export function indexByGroup(displays: readonly Display[]): Map<string, Display[]> {
  const index = new Map<string, Display[]>();
  for (const display of displays) {
    const members = index.get(display.groupTag);
    if (members) members.push(display);
    else index.set(display.groupTag, [display]);
  }
  return index;
}

export interface Selected {
  displays: Display[];
  groupTags: string[];
  lastKey: string;
}

export const keyOf = ({ groupTag, id }: Display) => (isGroupTag(groupTag) ? groupTag : id);

/** Adds a display and its group to the selection, or removes them. */
export function toggleUnit(current: Selected, display: Display, targets: readonly Display[]): Selected {
  const { groupTag } = display;
  const members = targets.filter((target) => target.groupTag === groupTag);
  if (members.length === 0) members.push(display);
  if (current.displays.includes(display)) {
    const displays = current.displays.filter((selected) => !members.includes(selected)).sort(fromTop);
    const groupTags = current.groupTags.filter((tag) => tag !== groupTag);
    return { displays, groupTags, lastKey: displays[0] ? keyOf(displays[0]) : current.lastKey };
  }
  const displays = [...new Set([...current.displays, ...members])];
  const isNewGroup = isGroupTag(groupTag) && !current.groupTags.includes(groupTag);
  return {
    displays,
    groupTags: isNewGroup ? [...current.groupTags, groupTag] : current.groupTags,
    lastKey: isNewGroup ? groupTag : display.id,
  };
}

/** The displays together with all members of their groups. */
export function selectWithGroups(hits: readonly Display[], targets: readonly Display[]): Selected {
  const tags = new Set(hits.map(({ groupTag }) => groupTag));
  const members = targets.filter(({ groupTag }) => tags.has(groupTag));
  const displays = [...new Set([...hits, ...members])].sort(fromTop);
  const groupTags = [...new Set(displays.map(({ groupTag }) => groupTag).filter(isGroupTag))];
  return { displays, groupTags, lastKey: hits[0] ? keyOf(hits[0]) : '' };
}

const fromTop = (one: Display, other: Display) => byOrder(other, one);
