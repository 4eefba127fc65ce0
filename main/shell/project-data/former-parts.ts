import { uuid } from '@/common/ids';
import { pickFields } from '@/common/plain-data';
import type { DisplayProcessing } from '@/ext-framework/contract/project-data';
import { isPhoto, partKeysOf } from './component-parts';
import type { CanvasRecord, DisplayJSON } from './project-types';

type Displays = CanvasRecord['displays'];

/** In characters. Hundreds of parts may have their own records, and a slider changes them at each step. */
const MOST_KEPT = 30_000_000;

type PartOrWhole = Pick<DisplayJSON, 'id' | 'rootComponentId'>;

const componentOf = ({ id, rootComponentId }: PartOrWhole) => rootComponentId || id;

/** The former settings of components' parts. An undo on its own only restores those of the component itself. */
export class FormerParts {
  /** By canvas, component and the id of its last change. Stored as text, which is fastest and smallest. */
  private readonly states = new Map<string, string>();
  /** By component: the keys under which its parts may have records. */
  private readonly keys = new Map<string, Set<string>>();

  constructor(private readonly canvasId: () => string) {}

  /** Contains the canvas, as a template has the same ids on each. */
  private nameOf(id: string, component?: DisplayProcessing): string {
    return `${this.canvasId()} ${id} ${component?.setBy}`;
  }

  noteSelection(selection: readonly DisplayJSON[]): void {
    for (const display of selection) {
      const id = componentOf(display);
      const keys = this.keys.get(id) ?? new Set();
      const parts = display.rootComponentId ? { ...display, flattenDisplayJSON: [display] } : display;
      for (const [key] of partKeysOf(parts)) keys.add(key);
      if (keys.size > 0) this.keys.set(id, keys);
    }
  }

  /** To be called before components, or parts of them, are changed or deleted. */
  note(selection: readonly PartOrWhole[], displays: Displays): void {
    for (const id of new Set(selection.map(componentOf))) {
      if (!displays[id] || !this.keys.has(id)) continue;
      this.keep(id, displays);
      displays[id].setBy = uuid();
    }
    this.dropOldest();
  }

  private keep(id: string, displays: Displays): void {
    const name = this.nameOf(id, displays[id]);
    this.states.delete(name);
    this.states.set(name, JSON.stringify(pickFields(displays, [...this.keys.get(id)!])));
  }

  private dropOldest(): void {
    let room = MOST_KEPT;
    for (const [name, parts] of [...this.states].reverse()) {
      room -= name.length + parts.length;
      if (room < 0) this.states.delete(name);
    }
  }

  /** To be called before an undo or redo restores a display. Returns the parts that change with it, if any. */
  bringBack(
    id: string,
    record: DisplayProcessing | undefined,
    displays: Displays,
  ): [string, DisplayProcessing][] | undefined {
    this.noteSingle(id, displays);
    const former = this.states.get(this.nameOf(id, record));
    const present = displays[id];
    if (!former || !present || present.setBy === record?.setBy) return undefined;
    this.keep(id, displays);
    // Photos keep their records, as they would be left out of jobs without them.
    for (const key of this.keys.get(id)!) if (displays[key] && !isPhoto(displays[key])) delete displays[key];
    const parts = JSON.parse(former) as Displays;
    Object.assign(displays, parts);
    return Object.entries(parts);
  }

  /** When a part is restored alone, the stored state of its component no longer matches. */
  private noteSingle(partId: string, displays: Displays): void {
    for (const [id, keys] of this.keys) {
      const component = displays[id];
      if (component && keys.has(partId) && this.states.has(this.nameOf(id, component)))
        component.setBy = uuid();
    }
  }
}
