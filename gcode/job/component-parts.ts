import { isBitmap } from './bounds';

/** An element that a component may have been taken apart into. */
export interface PartElement {
  id: string;
  type?: unknown;
  /** Shared by all that one item of the component's template has become. */
  processId?: unknown;
  /** Empty for what lies on the canvas by itself. */
  rootComponentId?: unknown;
}

/** Whoever names a component means all of its parts. */
export const isNamed = ({ id, rootComponentId }: PartElement, ids: ReadonlySet<string>): boolean =>
  ids.has(id) || ids.has(String(rootComponentId));

/** Photos and shapes may come from one process, and no settings can be for both. */
export const photosOf = (processId: unknown): string => `${processId}-photos`;

/** What holds for an element: its own settings, those of its process, or the component's, unless it is a photo. */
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

/** The same by id, also for the parts of components. */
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
