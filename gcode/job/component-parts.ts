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

/** What holds for an element: its own settings, those of its process, or the component's, unless it is a photo. */
export function processingOf<D>(
  { id, type, processId, rootComponentId }: PartElement,
  displays: ReadonlyMap<string, D>,
): D | undefined {
  const own = displays.get(id) ?? displays.get(String(processId));
  return own ?? (isBitmap({ type: String(type) }) ? undefined : displays.get(String(rootComponentId)));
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
