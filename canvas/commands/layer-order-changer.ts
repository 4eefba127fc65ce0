/*
 * Reorders displays through a doubly linked list of their ids. A change takes two calls:
 * changeLayer builds the list and moves the selected entries in it, without touching any display,
 * and updateOrder then writes the places back as zOrder. The ids must come in from the bottom up,
 * since each new entry goes on top.
 */
import { byOrder } from '../core/display-order';
import type { Display } from '../displays/display';
import { LayerOrderAction } from '../vocab/tools';

export const ListWalkDirection = { DESC: 0, ESC: 1 } as const;
export type ListWalkDirection = (typeof ListWalkDirection)[keyof typeof ListWalkDirection];

export interface DisplayOrderNode {
  value: string;
  /** `prev` is the next lower display, `next` the next higher one. */
  prev?: DisplayOrderNode;
  next?: DisplayOrderNode;
}

/** Display ids from the bottom (`end`) to the top (`head`). */
export class DisplayOrderList {
  head?: DisplayOrderNode;
  end?: DisplayOrderNode;
  length = 0;

  static create(values: Iterable<string>): DisplayOrderList {
    const list = new DisplayOrderList();
    for (const value of values) list.insert(list.createNode(value));
    return list;
  }

  createNode(value: string): DisplayOrderNode {
    return { value };
  }

  insert(entry: DisplayOrderNode): void {
    this.link(entry, this.head, undefined);
  }

  insertPrev(ref: DisplayOrderNode, entry: DisplayOrderNode): void {
    this.link(entry, ref.prev, ref);
  }

  insertNext(ref: DisplayOrderNode, entry: DisplayOrderNode): void {
    this.link(entry, ref, ref.next);
  }

  /**
   * A missing neighbour marks an edge: without prev the entry becomes end, without next it becomes
   * head. The first entry has neither and becomes both.
   */
  private link(
    entry: DisplayOrderNode,
    prev: DisplayOrderNode | undefined,
    next: DisplayOrderNode | undefined,
  ): void {
    entry.prev = prev;
    entry.next = next;
    if (prev) prev.next = entry;
    else this.end = entry;
    if (next) next.prev = entry;
    else this.head = entry;
    this.length++;
  }

  moveToPrev(ref: DisplayOrderNode, entry: DisplayOrderNode): void {
    // An entry moved beside itself would end up linked to itself, as delete has cleared its
    // neighbours by then.
    if (entry === this.end || entry === ref) return;
    this.delete(entry);
    this.insertPrev(ref, entry);
  }

  moveToNext(ref: DisplayOrderNode, entry: DisplayOrderNode): void {
    if (entry === this.head || entry === ref) return;
    this.delete(entry);
    this.insertNext(ref, entry);
  }

  search(value: string): DisplayOrderNode | undefined {
    let at = this.head;
    while (at && at.value !== value) at = at.prev;
    return at;
  }

  /**
   * The entry must be in this list. One without neighbours counts as the only entry, so head and
   * end would both become undefined. Its links are cleared so that it can be inserted again.
   */
  delete(entry: DisplayOrderNode): void {
    const { prev, next } = entry;
    if (prev) prev.next = next;
    else this.end = next;
    if (next) next.prev = prev;
    else this.head = prev;
    entry.prev = undefined;
    entry.next = undefined;
    this.length--;
  }

  forEach(callback: (entry: DisplayOrderNode, index: number) => void): void {
    let index = 0;
    for (let at = this.end; at; at = at.next) callback(at, index++);
  }
}

/** Changes the order of single displays and ignores their groups. */
export class LayerOrderChanger {
  changeLayer(
    ids: Iterable<string>,
    selected: readonly Pick<Display, 'id' | 'zOrder'>[],
    action: LayerOrderAction,
  ): DisplayOrderList {
    const list = DisplayOrderList.create(ids);
    const isUpwards = action === LayerOrderAction.UP || action === LayerOrderAction.TOP;
    const ordered = [...selected].sort((one, other) => byOrder(one, other));
    if (isUpwards) ordered.reverse();
    const entries = ordered.flatMap(({ id }) => list.search(id) ?? []);
    const first = entries[0];
    if (!first) return list;
    const direction = isUpwards ? ListWalkDirection.DESC : ListWalkDirection.ESC;
    const isWholeWay = action === LayerOrderAction.TOP || action === LayerOrderAction.END;
    const outermost = isUpwards ? list.head : list.end;
    // A move by one place starts at the neighbour of the outermost selected entry, or at that
    // entry itself if it is already at the edge.
    const start = isWholeWay ? outermost : ((isUpwards ? first.next : first.prev) ?? first);
    const ref = firstOther(start, direction, entries);
    if (!ref) return list;
    // Each entry goes right beside ref, so a later one lands between ref and the earlier ones, and
    // the selection keeps its order: moving b and c up in abcd gives abdc, then adbc.
    for (const entry of entries) {
      if (isUpwards) list.moveToNext(ref, entry);
      else list.moveToPrev(ref, entry);
    }
    return list;
  }

  /** Numbers the displays from 1, from the bottom up. */
  updateOrder(list: DisplayOrderList, displays: readonly Pick<Display, 'id' | 'zOrder'>[]): void {
    // An id without a display still takes up a number, and a display whose id isn't in the list
    // keeps its zOrder.
    const byId = new Map(displays.map((display) => [display.id, display]));
    list.forEach(({ value }, index) => {
      const display = byId.get(value);
      if (display) display.zOrder = index + 1;
    });
  }
}

/**
 * Walks from the start and returns the first entry that isn't selected. Undefined if the selected ones already come first.
 */
function firstOther(
  start: DisplayOrderNode | undefined,
  direction: ListWalkDirection,
  selected: readonly DisplayOrderNode[],
): DisplayOrderNode | undefined {
  let at = start;
  for (const entry of selected) {
    // If a and b go to the bottom of abcd, both match in turn and the loop runs out, so nothing
    // has to move.
    if (at !== entry) return at;
    at = direction === ListWalkDirection.DESC ? at.prev : at.next;
  }
  return undefined;
}
