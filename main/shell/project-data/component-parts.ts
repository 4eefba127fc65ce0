import { copyData } from '@/common/plain-data';
import type { DisplayProcessing } from '@/ext-framework/contract/project-data';
import { photosOf, processingOf } from '@/gcode/job/component-parts';
import type { CanvasRecord, DisplayJSON } from './project-types';

// The parts of a component may have their own records. All other parts use that of their component.

type Displays = CanvasRecord['displays'];

export const isPhoto = ({ type }: Pick<DisplayJSON, 'type'>) => type === 'BITMAP';

const partsOf = ({ flattenDisplayJSON: parts = [] }: Omit<DisplayJSON, 'id'>) => parts;

/**
 * Also true for a component with a filled part, which would otherwise be burnt as a mere line. Its lines stay lines when it
 * is engraved as an area.
 */
export const isFilled = (display: Omit<DisplayJSON, 'id'>): boolean =>
  display.isFill || partsOf(display).some((part) => part.isFill && !isPhoto(part));

/** The key of the record that all elements made by the part's process share. */
const processKeyOf = (part: DisplayJSON, processId = part.processId): string | undefined =>
  processId && isPhoto(part) ? photosOf(processId) : processId;

/** The parts of a component, by each key under which they may have a record: their own id, or the process that made them. */
export const partKeysOf = (display: DisplayJSON): [string, DisplayJSON][] => {
  const parts = partsOf(display);
  // Shapes come last, so they replace photos of the same process, which have their own record.
  return [...parts.filter(isPhoto), ...parts.filter((part) => !isPhoto(part))].flatMap((part) =>
    [part.id, part.processId, processKeyOf(part)].flatMap((key) =>
      key ? [[key, part] as [string, DisplayJSON]] : [],
    ),
  );
};

export const withParts = (displays: readonly DisplayJSON[]): Map<string, DisplayJSON> =>
  new Map(displays.flatMap((display) => [[display.id, display], ...partKeysOf(display)]));

/**
 * The ids of the displays, and of their parts that have their own records. A change of a component is meant for all of
 * these.
 */
export const idsWithOwnParts = (displays: readonly DisplayJSON[], known: Displays): string[] => {
  const ids = displays.map(({ id }) => id);
  return [...new Set([...ids, ...[...withParts(displays).keys()].filter((key) => known[key])])];
};

/**
 * The displays, and the photos that are parts of components. Each photo needs its own record, or it would be left out of
 * jobs.
 */
export const withPhotos = (displays: readonly DisplayJSON[]): DisplayJSON[] =>
  displays.flatMap((display) => {
    const photos = partsOf(display).filter(isPhoto);
    return [display, ...photos.map((photo) => ({ ...photo, id: processKeyOf(photo) || photo.id }))];
  });

/** Deletes the records of a component's parts, except for photos. */
export function dropParts(displays: Displays, component: DisplayJSON): void {
  for (const [key, part] of partKeysOf(component)) if (!isPhoto(part)) delete displays[key];
}

const itemsOf = ({ template = [] }: DisplayJSON): DisplayJSON[] =>
  template.flatMap((item) => [item, ...itemsOf(item)]);

/** The parts of a copied component whose originals have their own records, with the process ids of these originals. */
export const copiedParts = (component: DisplayJSON, source: Displays): DisplayJSON[] => {
  // Some operations create the parts anew, and only the template still contains the process id. The process may also make
  // photos.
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
 * When shapes become a component, as in an array, they keep their processing. The component itself gets that of the first
 * shape that is no photo.
 */
export function keepMadeOf(component: DisplayJSON, displays: Displays): void {
  const { id, sourceId = '', template = [] } = component;
  // A copy is processed like the component that it was copied from.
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
 * When the user changes the text of a template, all its parts are created anew with other ids. So the settings of a part are
 * also stored for its process. Otherwise a name that was to be engraved would be cut out together with its plate.
 */
export class PartProcesses {
  private readonly processes = new Map<string, string>();
  /** The parts of the components that were selected last. */
  private parts = new Map<string, DisplayJSON>();

  /** When a component has been taken apart, the processing that one of its parts had. */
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
