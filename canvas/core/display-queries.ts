import type { Container } from 'pixi.js';
import { Display } from '../displays/display';
import { getDisplaysBounds } from '../displays/display-bounds';
import type { Rect } from '../geometry/types';
import { DisplayType } from '../vocab/display-types';
import type { DisplayQueryOptions } from './canvas-options';

type Predicate = (node: Container) => boolean;

/** What lies inside of these belongs to them: glyphs, masks, the parts of a component. */
const CLOSED_TYPES: readonly string[] = [DisplayType.TEXT, DisplayType.BITMAP, DisplayType.COMPONENT];
const NEVER_ENTERED: readonly string[] = [DisplayType.TEXT, DisplayType.BITMAP];
const TOUCH = 0.001;

const typeOf = (node: Container) => (node as { type?: string }).type ?? '';

/** The topmost nodes below the container that match; nothing inside of them is looked at. */
export function collectDisplays(container: Container, matches: Predicate, found: Display[] = []): Display[] {
  for (const child of container.children) {
    if (matches(child)) found.push(child as Display);
    else if (child.children.length > 0 && !CLOSED_TYPES.includes(typeOf(child))) {
      collectDisplays(child, matches, found);
    }
  }
  return found;
}

/** All nodes that match, with those inside of others. */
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

/** Wholly beside the range, which the display may touch. */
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

/** The conditions of a query as one function; the usual query has hardly any. */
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
  // Most queries have one condition, and every tap asks thousands of displays.
  return (node) =>
    isCandidate(node) &&
    (!first || first(node as Display)) &&
    (others.length === 0 || others.every((test) => test(node as Display)));
}

/** The displays in the containers that are shown, in the order in which they are drawn. */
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

/** What a world of layers is to a query. */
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
