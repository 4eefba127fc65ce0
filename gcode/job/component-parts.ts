import { isBitmap } from './bounds';

/** An element of the canvas, which may be a part of a component. */
export interface PartElement {
  id: string;
  type?: unknown;
  /** Shared by everything that was made from one item of the component's template. */
  processId?: unknown;
  /** Empty if the element belongs to no component. */
  rootComponentId?: unknown;
}

/** Whether the ids name the element, or the component to which it belongs. */
export const isNamed = ({ id, rootComponentId }: PartElement, ids: ReadonlySet<string>): boolean =>
  ids.has(id) || ids.has(String(rootComponentId));

/**
 * The key for the settings of a process's photos. A process may make photos and shapes, which can't share their settings.
 */
export const photosOf = (processId: unknown): string => `${processId}-photos`;

/** The settings of an element: its own, those of its process, or the component's. A photo never gets the component's. */
export function processingOf<D>(
  { id, type, processId, rootComponentId }: PartElement,
  displays: ReadonlyMap<string, D>,
): D | undefined {
  const isPhoto = isBitmap({ type: String(type) });
  const suits = (settings: D | undefined) => {
    const { type: madeFor = type } = (settings ?? {}) as { type?: unknown };
    return isBitmap({ type: String(madeFor) }) === isPhoto;
  };
  const ofPhotos = isPhoto ? displays.get(photosOf(processId)) : undefined;
  const ofProcess = ofPhotos ?? displays.get(String(processId));
  const ofComponent = isPhoto ? undefined : displays.get(String(rootComponentId));
  return displays.get(id) ?? (suits(ofProcess) ? ofProcess : undefined) ?? ofComponent;
}

/** The settings by the id of each element, also for the parts of components. */
export function withParts<D>(
  elements: Iterable<PartElement>,
  displays: ReadonlyMap<string, D>,
): Map<string, D> {
  const all = new Map(displays);
  for (const element of elements) {
    const processing = processingOf(element, displays);
    if (processing) all.set(element.id, processing);
  }
  return all;
}
