import type { Container } from 'pixi.js';
import { invertMatrix, multiplyMatrices } from '../geometry/matrix';
import { Display } from './display';
import { setTransformFromMatrix, worldMatrix } from './transforms';

/** What displays may want to know of a transform: each step of it, and its end. */
export type Transformed = Display & { transformUpdate?(): void; transformCommit?(kind: string): void };

export function isDescendantDisplay(ancestor: Container, display: Container): boolean {
  for (let at = display.parent; at; at = at.parent) if (at === ancestor) return true;
  return false;
}

export interface ReparentOptions {
  /** The display stays where one sees it. */
  keepTransform?: boolean;
  /** Right above what it comes out of, when that lies in the new parent; else above everything. */
  insertNear?: boolean;
  /** Groups and components that have become empty go. */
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

/** The container itself or the one around it that is a child of the parent. */
function ancestorIn(parent: Container, container: Container | null): Container | undefined {
  for (let at = container; at; at = at.parent) if (at.parent === parent) return at;
  return undefined;
}

/** The canvas's own layers stay, also when they are empty. */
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

/** Puts the displays where another one was. */
export function replaceInParent(display: Container, replacements: Container[]): void {
  const { parent } = display;
  if (!parent) return;
  const index = parent.getChildIndex(display);
  parent.removeChild(display);
  replacements.forEach((replacement, at) => {
    parent.addChildAt(replacement, index + at);
  });
}

/** By type: only the included ones when there are any, and none of the excluded ones. */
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

/** Destroys what belongs to no design, and answers the others. */
export function keepWorthy<D extends Display>(displays: D[]): D[] {
  for (const display of displays) if (!display.destroyed && !display.isWorthKeeping()) display.destroy();
  return displays.filter(({ destroyed }) => !destroyed);
}

/** Destroys what shows nothing, and tells which displays that were. */
export function removeInvalidDisplays<D extends Display>(
  displays: D[],
): { validDisplays: D[]; invalidData: { id: string }[] } {
  const { validDisplays, invalidDisplays } = splitInvalidDisplays(displays);
  const invalidData = invalidDisplays.map(({ id }) => ({ id }));
  for (const display of invalidDisplays) if (!display.destroyed) display.destroy();
  return { validDisplays, invalidData };
}
