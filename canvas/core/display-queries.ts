import type { Container } from 'pixi.js';
import { Display } from '../displays/display';
import { getDisplaysBounds } from '../displays/display-bounds';
import type { Rect } from '../geometry/types';
import { DisplayType } from '../vocab/display-types';
import type { DisplayQueryOptions } from './canvas-options';

type Predicate = (node: Container) => boolean;

/** Displays inside of these are only parts of them, such as the signs of a text, masks, and the parts of a component. */
const CLOSED_TYPES: readonly string[] = [DisplayType.TEXT, DisplayType.BITMAP, DisplayType.COMPONENT];
const NEVER_ENTERED: readonly string[] = [DisplayType.TEXT, DisplayType.BITMAP];
const TOUCH = 0.001;

const typeOf = (node: Container) => (node as { type?: string }).type ?? '';

/** The topmost nodes in the container that match. The search doesn't go on inside of them. */
export function collectDisplays(container: Container, matches: Predicate, found: Display[] = []): Display[] {
  for (const child of container.children) {
    if (matches(child)) found.push(child as Display);
    else if (child.children.length > 0 && !CLOSED_TYPES.includes(typeOf(child))) {
      collectDisplays(child, matches, found);
    }
  }
  return found;
}

/** All nodes that match, even inside of others that do. */
export function collectDisplaysDeep(
  container: Container,
  matches: Predicate,
  closedTypes: readonly string[] = NEVER_ENTERED,
  found: Display[] = [],
): Display[] {
  const { getInteractiveChildren } = container as { getInteractiveChildren?(): Container[] };
  for (const child of getInteractiveChildren?.call(container) ?? container.children) {
    if (matches(child)) found.push(child as Display);
    if (!closedTypes.includes(typeOf(child))) collectDisplaysDeep(child, matches, closedTypes, found);
  }
  return found;
}

/** Whether the display lies completely outside of the range. It may touch the range. */
export function isOutSide(display: Display, range: Rect, world: Container, tolerance = TOUCH): boolean {
  const { minX, minY, maxX, maxY } = getDisplaysBounds([display], world);
  const { x, y, width, height } = range;
  return (
    maxX < x - tolerance ||
    maxY < y - tolerance ||
    minX > x + width + tolerance ||
    minY > y + height + tolerance
  );
}

export const isInteractive: Predicate = (node) => !!node.interactive;

/** Combines the conditions of a query to one function. The usual query has hardly any. */
function predicateOf(options: DisplayQueryOptions, world: Container, worldRect: Rect): Predicate {
  const ids = options.ids && new Set(options.ids);
  const excludedIds = options.excludeIds?.length ? new Set(options.excludeIds) : undefined;
  const tests: ((display: Display) => boolean)[] = [];
  if (ids) tests.push(({ id }) => ids.has(id));
  if (excludedIds) tests.push(({ id }) => !excludedIds.has(id));
  if (options.excludeNoVisiblePainted) tests.push((display) => display.hasVisiblePaintArea());
  if (options.excludeOutSide) {
    const range = options.outSideRange ?? worldRect;
    tests.push((display) => !isOutSide(display, range, world, options.outSideTolerance));
  }
  const { excludeHidden, excludeLock } = options;
  if (excludeHidden || excludeLock) {
    tests.unshift(
      ({ visible, enableTransform }) => (visible || !excludeHidden) && (enableTransform || !excludeLock),
    );
  }
  if (tests.length === 0 && !options.includeNotInteractive) return isInteractive;
  const isCandidate: Predicate = options.includeNotInteractive
    ? (node) => node instanceof Display && (!!node.interactive || node.type !== '')
    : isInteractive;
  const [first, ...others] = tests;
  // The first condition is checked without a loop, as most queries have only one, and every tap checks thousands of
  // displays.
  return (node) =>
    isCandidate(node) &&
    (!first || first(node as Display)) &&
    (others.length === 0 || others.every((test) => test(node as Display)));
}

/** The displays in the visible containers, in drawing order. */
function queryDisplays(
  containers: Container[],
  options: DisplayQueryOptions,
  world: Container,
  worldRect: Rect,
): Display[] {
  const matches = predicateOf(options, world, worldRect);
  const found: Display[] = [];
  for (const container of containers) {
    if (!container.visible) continue;
    if (options.includeChildren) {
      collectDisplaysDeep(container, matches, options.excludeRecurseChildrenTypes, found);
    } else {
      collectDisplays(container, matches, found);
    }
  }
  return found;
}

/** The members of the world that a query needs. */
interface QueriedWorld extends Container {
  readonly displayLayer: Container;
  readonly tempLayer: Container;
  readonly worldWidth: number;
  readonly worldHeight: number;
  getContainer(name?: string): Container;
}

export function queryWorld(world: QueriedWorld, options: DisplayQueryOptions = {}): Display[] {
  const { displayLayer, tempLayer, worldWidth: width, worldHeight: height } = world;
  const containers =
    options.scope === 'all' ? [displayLayer, tempLayer] : [world.getContainer(options.scope)];
  return queryDisplays(containers, options, world, { x: 0, y: 0, width, height });
}
