import type { Container } from 'pixi.js';
import { invertMatrix, multiplyMatrices } from '../geometry/matrix';
import { Display } from './display';
import { setTransformFromMatrix, worldMatrix } from './transforms';

/** A display that may want to be told of each step of a transform, and of its end. */
export type Transformed = Display & { transformUpdate?(): void; transformCommit?(kind: string): void };

export function isDescendantDisplay(ancestor: Container, display: Container): boolean {
  for (let at = display.parent; at; at = at.parent) if (at === ancestor) return true;
  return false;
}

export interface ReparentOptions {
  /** Keeps the display's place on the screen. */
  keepTransform?: boolean;
  /** Puts the display right above the container that it leaves, if that is in the new parent, else on top. */
  insertNear?: boolean;
  /** Destroys groups and components that have become empty. */
  clearEmpty?: boolean;
}

export function reparentDisplay(
  display: Display,
  newParent: Container,
  { keepTransform = true, insertNear = true, clearEmpty = true }: ReparentOptions = {},
): void {
  const { parent } = display;
  if (parent === newParent) return;
  if (parent && keepTransform) {
    const toNewParent = invertMatrix(worldMatrix(newParent));
    setTransformFromMatrix(display, multiplyMatrices(toNewParent, worldMatrix(display)));
  }
  display.removeFromParent();
  const neighbour = insertNear ? ancestorIn(newParent, parent) : undefined;
  const place = neighbour ? newParent.getChildIndex(neighbour) + 1 : newParent.children.length;
  newParent.addChildAt(display, place);
  if (clearEmpty && parent) destroyEmpty(parent);
  if (parent && keepTransform) (display as Partial<{ transformCommit(): void }>).transformCommit?.();
}

/** The container itself, or the one around it, that is a direct child of the parent. */
function ancestorIn(parent: Container, container: Container | null): Container | undefined {
  for (let at = container; at; at = at.parent) if (at.parent === parent) return at;
  return undefined;
}

/**
 * Destroys the container and those around it, as far as they are empty. The canvas's own layers are no displays and stay.
 */
function destroyEmpty(container: Container): void {
  let at: Container | null = container;
  while (at instanceof Display && at.children.length === 0) {
    const { parent }: Container = at;
    at.destroy();
    at = parent;
  }
}

export function destroyWithEmptyParents(display: Container): void {
  const { parent } = display;
  display.destroy({ children: true });
  if (parent) destroyEmpty(parent);
}

/** Replaces a display by others, at the same place in its parent. */
export function replaceInParent(display: Container, replacements: Container[]): void {
  const { parent } = display;
  if (!parent) return;
  const index = parent.getChildIndex(display);
  parent.removeChild(display);
  replacements.forEach((replacement, at) => {
    parent.addChildAt(replacement, index + at);
  });
}

/** If `include` has types, only these are kept. Those in `exclude` are dropped. */
export function filterDisplaysByType<D extends Display>(
  displays: D[],
  { include = [], exclude = [] }: { include?: readonly string[]; exclude?: readonly string[] } = {},
): D[] {
  return displays.filter(
    ({ type }) => (include.length === 0 || include.includes(type)) && !exclude.includes(type),
  );
}

export function splitInvalidDisplays<D extends Display>(
  displays: D[],
): { validDisplays: D[]; invalidDisplays: D[] } {
  const validDisplays = displays.filter((display) => display.isVaild());
  const valid = new Set(validDisplays);
  return { validDisplays, invalidDisplays: displays.filter((display) => !valid.has(display)) };
}

/** Destroys displays that don't belong in a design, and returns the others. */
export function keepWorthy<D extends Display>(displays: D[]): D[] {
  for (const display of displays) if (!display.destroyed && !display.isWorthKeeping()) display.destroy();
  return displays.filter(({ destroyed }) => !destroyed);
}

/** Destroys displays that show nothing, and returns the ids of these, too. */
export function removeInvalidDisplays<D extends Display>(
  displays: D[],
): { validDisplays: D[]; invalidData: { id: string }[] } {
  const { validDisplays, invalidDisplays } = splitInvalidDisplays(displays);
  const invalidData = invalidDisplays.map(({ id }) => ({ id }));
  for (const display of invalidDisplays) if (!display.destroyed) display.destroy();
  return { validDisplays, invalidData };
}
