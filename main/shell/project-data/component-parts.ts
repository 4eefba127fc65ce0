import { copyData } from '@/common/plain-data';
import type { DisplayProcessing } from '@/ext-framework/contract/project-data';
import { photosOf, processingOf } from '@/gcode/job/component-parts';
import type { CanvasRecord, DisplayJSON } from './project-types';

// Parts of components may have records of their own. All others go by that of their component.

type Displays = CanvasRecord['displays'];

export const isPhoto = ({ type }: Pick<DisplayJSON, 'type'>) => type === 'BITMAP';

const partsOf = ({ flattenDisplayJSON: parts = [] }: Omit<DisplayJSON, 'id'>) => parts;

/**
 * Also a component with a filled part, which would be burnt as a mere line otherwise. Its lines stay lines when it is
 * engraved as an area.
 */
export const isFilled = (display: Omit<DisplayJSON, 'id'>): boolean =>
  display.isFill || partsOf(display).some((part) => part.isFill && !isPhoto(part));

/** What the record is kept for that holds for all that the part's process makes. */
const processKeyOf = (part: DisplayJSON, processId = part.processId): string | undefined =>
  processId && isPhoto(part) ? photosOf(processId) : processId;

/** The parts of a component by what their records may be kept for: they themselves, or the processes that make them. */
export const partKeysOf = (display: DisplayJSON): [string, DisplayJSON][] => {
  const parts = partsOf(display);
  // Shapes come last, and win: the photos of their process have a record of their own.
  return [...parts.filter(isPhoto), ...parts.filter((part) => !isPhoto(part))].flatMap((part) =>
    [part.id, part.processId, processKeyOf(part)].flatMap((key) =>
      key ? [[key, part] as [string, DisplayJSON]] : [],
    ),
  );
};

export const withParts = (displays: readonly DisplayJSON[]): Map<string, DisplayJSON> =>
  new Map(displays.flatMap((display) => [[display.id, display], ...partKeysOf(display)]));

/** The displays, and what has a record of its own in them: who sets a component means all of it. */
export const idsWithOwnParts = (displays: readonly DisplayJSON[], known: Displays): string[] => {
  const ids = displays.map(({ id }) => id);
  return [...new Set([...ids, ...[...withParts(displays).keys()].filter((key) => known[key])])];
};

/** The displays, and the photos in components among them. Without a record of their own these would be left out of jobs. */
export const withPhotos = (displays: readonly DisplayJSON[]): DisplayJSON[] =>
  displays.flatMap((display) => {
    const photos = partsOf(display).filter(isPhoto);
    return [display, ...photos.map((photo) => ({ ...photo, id: processKeyOf(photo) || photo.id }))];
  });

/** Photos stay what they are. */
export function dropParts(displays: Displays, component: DisplayJSON): void {
  for (const [key, part] of partKeysOf(component)) if (!isPhoto(part)) delete displays[key];
}

const itemsOf = ({ template = [] }: DisplayJSON): DisplayJSON[] =>
  template.flatMap((item) => [item, ...itemsOf(item)]);

/** The parts of a copied component whose originals have records of their own. They name the processes of those. */
export const copiedParts = (component: DisplayJSON, source: Displays): DisplayJSON[] => {
  // Operations make parts anew, and only the template still names the process. It may make photos, too.
  const items = itemsOf(component);
  const photos = items.map((item) => ({ ...item, type: 'BITMAP' }));
  return [...partsOf(component), ...items, ...photos].flatMap((part) => {
    const id = processKeyOf(part);
    const sourceId = processKeyOf(part, part.sourceId);
    return id && sourceId && source[sourceId]
      ? [{ ...part, id, sourceId, rootComponentId: component.id }]
      : [];
  });
};

/**
 * Shapes that have become a component, as in an array, go on as they were made. The component itself goes by the first of
 * them that is no photo.
 */
export function keepMadeOf(component: DisplayJSON, displays: Displays): void {
  const { id, sourceId = '', template = [] } = component;
  // A copy goes on like the component that it is of.
  if (displays[id] || displays[sourceId]) return;
  const sources = template.filter((item) => item.processId && displays[item.id]);
  for (const item of sources) {
    const processIds = [processKeyOf(item)!, ...Object.keys(item.effectData?.displayProcessConfigMap ?? {})];
    for (const processId of processIds) displays[processId] ??= copyData(displays[item.id]!);
  }
  const shape = sources.find((item) => !isPhoto(item));
  if (shape) displays[id] = copyData(displays[shape.id]!);
}

/**
 * Another word on a template makes all its parts anew, with other ids: what was chosen for one of them is kept for its
 * process, too. Otherwise a name that was to be engraved would be cut out with its plate.
 */
export class PartProcesses {
  private readonly processes = new Map<string, string>();
  /** Of the components that were selected last. */
  private parts = new Map<string, DisplayJSON>();

  /** How a part was made that has become a shape of its own, as its component was taken apart. */
  processingOf(id: string, displays: Displays): DisplayProcessing | undefined {
    const part = this.parts.get(id);
    return part && processingOf(part, new Map(Object.entries(displays)));
  }

  note(selection: readonly DisplayJSON[]): void {
    const parts = selection.flatMap(partsOf);
    if (parts.length > 0) this.parts = new Map(parts.map((part) => [part.id, part]));
    for (const part of selection) {
      const key = processKeyOf(part);
      if (key && part.rootComponentId) this.processes.set(part.id, key);
    }
  }

  keep(displays: Displays, id: string, record: DisplayProcessing): void {
    displays[id] = record;
    const processId = this.processes.get(id);
    if (processId) displays[processId] = record;
  }
}
