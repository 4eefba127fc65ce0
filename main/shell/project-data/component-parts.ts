import type { DisplayProcessing } from '@/ext-framework/contract/project-data';
import type { CanvasRecord, DisplayJSON } from './project-types';

// Parts of components may have records of their own. All others go by that of their component.

type Displays = CanvasRecord['displays'];

const isPhoto = ({ type }: Pick<DisplayJSON, 'type'>) => type === 'BITMAP';

const partsOf = ({ flattenDisplayJSON: parts = [] }: Omit<DisplayJSON, 'id'>) => parts;

/**
 * Also a component with a filled part, which would be burnt as a mere line otherwise. Its lines stay lines when it is
 * engraved as an area.
 */
export const isFilled = (display: Omit<DisplayJSON, 'id'>): boolean =>
  display.isFill || partsOf(display).some((part) => part.isFill && !isPhoto(part));

/** The parts of a component by what their records may be kept for: they themselves, or the processes that make them. */
const partKeysOf = (display: DisplayJSON): [string, DisplayJSON][] =>
  partsOf(display).flatMap((part) =>
    [part.id, part.processId].flatMap((key) => (key ? [[key, part] as [string, DisplayJSON]] : [])),
  );

export const withParts = (displays: readonly DisplayJSON[]): Map<string, DisplayJSON> =>
  new Map(displays.flatMap((display) => [[display.id, display], ...partKeysOf(display)]));

/** The displays, and what has a record of its own in them: who sets a component means all of it. */
export const idsWithOwnParts = (displays: readonly DisplayJSON[], known: Displays): string[] => {
  const ids = displays.map(({ id }) => id);
  return [...new Set([...ids, ...[...withParts(displays).keys()].filter((key) => known[key])])];
};

/** Copies of photos and shapes may come from one process: no record can be for both. */
function mixedProcesses(parts: readonly DisplayJSON[]): ReadonlySet<string | undefined> {
  const processesOf = (some: readonly DisplayJSON[]) => new Set(some.map(({ processId }) => processId));
  const shapes = processesOf(parts.filter((part) => !isPhoto(part)));
  return processesOf(parts.filter((part) => isPhoto(part) && shapes.has(part.processId)));
}

/** The displays, and the photos in components among them. Without a record of their own these would be left out of jobs. */
export const withPhotos = (displays: readonly DisplayJSON[]): DisplayJSON[] =>
  displays.flatMap((display) => {
    const mixed = mixedProcesses(partsOf(display));
    const photos = partsOf(display).filter(isPhoto);
    const keyOf = ({ id, processId }: DisplayJSON) => (processId && !mixed.has(processId) ? processId : id);
    return [display, ...photos.map((photo) => ({ ...photo, id: keyOf(photo) }))];
  });

/** Photos stay what they are. */
export function dropParts(displays: Displays, component: DisplayJSON): void {
  for (const [key, part] of partKeysOf(component)) if (!isPhoto(part)) delete displays[key];
}

/** The parts of a copied component whose originals have records of their own. They name the processes of those. */
export const copiedParts = (component: DisplayJSON, source: Displays): DisplayJSON[] =>
  partsOf(component).flatMap((part) =>
    part.processId && part.sourceId && source[part.sourceId] ? [{ ...part, id: part.processId }] : [],
  );

/**
 * Another word on a template makes all its parts anew, with other ids: what was chosen for one of them is kept for its
 * process, too. Otherwise a name that was to be engraved would be cut out with its plate.
 */
export class PartProcesses {
  private readonly processes = new Map<string, string>();

  note(selection: readonly DisplayJSON[]): void {
    const mixed = mixedProcesses(selection);
    for (const { id, processId, rootComponentId } of selection)
      if (processId && rootComponentId && !mixed.has(processId)) this.processes.set(id, processId);
  }

  keep(displays: Displays, id: string, record: DisplayProcessing): void {
    displays[id] = record;
    const processId = this.processes.get(id);
    if (processId) displays[processId] = record;
  }
}
