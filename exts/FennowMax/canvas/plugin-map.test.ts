/*
 * Runs the entries of the plugin map against a canvas from the test driver and looks at the
 * plugins that they leave registered. Each test opens its own canvas, so no plugin is carried
 * over.
 */
import { expect, test } from 'vitest';
import { CanvasDriver } from '@/canvas/testing/driver';
import type { FennowMaxExt } from '../device/fennow-max-ext';
import { CENTRAL_AXIS, canvasPluginMap, RED_CROSS } from './plugin-map';
import type { RedCrossPlugin } from './red-cross-plugin';

function open(customData: object = {}) {
  const { canvas } = new CanvasDriver();
  const ext = { canvas, canvasId: 'one', customData } as unknown as FennowMaxExt;
  return { canvas, ext, cross: () => canvas.getPluginByName(RED_CROSS) as unknown as RedCrossPlugin };
}

test('the red cross stays at its place of the design while the view moves', () => {
  const { canvas, ext, cross } = open();
  canvasPluginMap[RED_CROSS]!.update({ ext, data: { x: 30, y: 20 } });
  const shown = () => {
    const { x, y } = cross().crossIcon!.position;
    return { x, y };
  };
  // Compared with the viewport's own conversion, so the test depends on no particular starting
  // view.
  expect(shown()).toEqual(canvas.viewport.toScreen({ x: 30, y: 20 }));
  // No update follows the zoom: the plugin has to move its icon by itself.
  canvas.viewport.zoomAt(2, { x: 10, y: 10 });
  expect(shown()).toEqual(canvas.viewport.toScreen({ x: 30, y: 20 }));
  // Without coordinates, the update takes the plugin off the canvas.
  canvasPluginMap[RED_CROSS]!.update({ ext, data: {} });
  expect(cross()).toBeUndefined();
});

test('a user who has hidden the position sees no cross', () => {
  // The setting's key begins with the id of the canvas, here "one".
  const { ext, cross } = open({ 'one.showCoord': false });
  canvasPluginMap[RED_CROSS]!.update({ ext, data: { x: 30, y: 20 } });
  expect(cross()).toBeUndefined();
});

test('the axis of a cylinder job covers what lies above it', () => {
  const { canvas, ext } = open();
  canvasPluginMap[CENTRAL_AXIS]!.update({ ext, data: { startY: 90 } });
  const axis = canvas.getPluginByName(CENTRAL_AXIS) as unknown as { centralAxisPosition(): object };
  expect(axis.centralAxisPosition()).toEqual({ startY: 90 });
});
