/*
 * Checks moving displays between parents, removing empty or invalid ones, writing outlines as path
 * text and reading records back. In the small trees built here, a ContainerDisplay plays the group
 * and a plain Container the layer, as only displays are destroyed when they become empty.
 */
import { Container } from 'pixi.js';
import { expect, test } from 'vitest';
import type { DisplayPatch } from '../vocab/display-json';
import { ContainerDisplay } from './container-display';
import { getWorldRect } from './display-bounds';
import { getDisplayPathString } from './display-paths';
import type { DisplayRecord } from './display-record';
import { destroyWithEmptyParents, removeInvalidDisplays, reparentDisplay } from './display-tree';
import { PathDisplay } from './path-display';
import { RectDisplay } from './rect-display';

const rect = () => new RectDisplay({ width: 10, height: 10 });

test('a display that leaves its group stays where it was seen, right above the group, and an empty group is removed', () => {
  const [first, second, above] = [rect(), rect(), rect()];
  const group = new ContainerDisplay({ children: [first, second] });
  // The group shows its first child at 5, 7 and twice as large, so the child has to take over this
  // transform when it leaves.
  group.position.set(5, 7);
  group.scale.set(2);
  const layer = new Container({ children: [group, above] });
  const box = { ...getWorldRect(first) };
  reparentDisplay(first, layer);
  expect(layer.children).toEqual([group, first, above]);
  expect(getWorldRect(first)).toMatchObject(box);
  // The group is still at index 0 when the second display is put in at 1. It is then empty and
  // destroyed, which moves the display to the front of the list.
  reparentDisplay(second, layer);
  expect(layer.children).toEqual([second, first, above]);
  expect(group.destroyed).toBe(true);
});

test('a group is removed with its last display, but a layer is not', () => {
  const display = rect();
  const group = new ContainerDisplay({ children: [display] });
  const layer = new Container({ children: [group] });
  destroyWithEmptyParents(display);
  expect([group.destroyed, layer.destroyed]).toEqual([true, false]);
  const [empty, full] = [new PathDisplay({ dPath: '' }), rect()];
  // The id is read beforehand, because the invalid display is destroyed by the call.
  const { id } = empty;
  expect(removeInvalidDisplays([empty, full])).toEqual({ validDisplays: [full], invalidData: [{ id }] });
});

test('the path of a display is written as the container sees it', () => {
  const path = new PathDisplay({ x: 5, dPath: 'M0 0L4 0Q8 0 8 4Z', scale: { x: 2, y: 2 } });
  const world = new Container({ children: [path] });
  // Each x becomes 5 + 2x and each y is doubled: 4 turns into 13, and the end point 8 4 into 21 8.
  expect(getDisplayPathString(path, world, { keepCurve: true })).toBe('M5,0L13,0Q21,0 21,8Z');
  // Without keepCurve, the curve is replaced by lines that still end at the same point.
  expect(getDisplayPathString(path, world)).toMatch(/^M5, 0L13, 0L.*L21, 8.*Z$/);
  expect(getDisplayPathString(new PathDisplay({ dPath: '' }), world)).toBe('M0,0');
});

test('the type of a record tells its fields, and every record can be read again', () => {
  // This checks types: it compiles only if every DisplayRecord can be used as a DisplayPatch.
  const read = (record: DisplayRecord): DisplayPatch => record;
  const record: DisplayRecord = rect().toJSON(new Container());
  // Comparing the type narrows the union, without which maxRadius could not be read.
  expect(record.type === 'RECT' && record.maxRadius).toBe(5);
  expect(new RectDisplay(read(record)).originWidth).toBe(10);
});
