/*
 * Drives the rotary axis and the shade of the conveyor on a test canvas with a fake laser. The
 * tests open a mode, let the mode change put the plugin on the canvas, and then look at its parts
 * or call its drag handlers as a finger would.
 */
import { expect, it } from 'vitest';
import type { Display } from '@/canvas/displays/display';
import { CanvasDriver } from '@/canvas/testing/driver';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { createFakeLaser, useFakePage } from '../fake-laser';
import type { ConveyorMaskPlugin } from './conveyor-mask-plugin';
import type { LaserCylinderAxisPlugin } from './laser-cylinder-axis-plugin';

useFakePage();

/** Shows its colour, and no outline. */
const isShade = (part: unknown) => {
  const display = part as Display;
  return display.hasVisibleFill() && !display.hasVisibleStroke();
};

function open(mode: string) {
  const { canvas } = new CanvasDriver();
  const ext = createFakeLaser<SabloMaxDevice>();
  const data = { mode };
  ext.dataSource = {
    canvasId: 'c1',
    currentDeviceData: data,
    canvasManager: { canvas },
    data: {},
  } as never;
  ext.canvasId = 'c1';
  const change = (next: string) => {
    const before = data.mode;
    // The data source holds this same object, so it shows the new mode by the time the event is
    // told.
    data.mode = next;
    ext.events.onDeviceModeChange(next as never, before as never, { hideKeepAliveToast: true });
  };
  change(mode);
  return { canvas, ext, change };
}

it('the rotary axis is dragged to where the piece begins, and comes back there', () => {
  const { canvas, ext, change } = open('LASER_CYLINDER');
  const axis = () => canvas.getPluginByName('LASER_CYLINDER') as unknown as LaserCylinderAxisPlugin;
  expect(ext.centralAxis?.centralAxisPosition).toEqual({ startX: 0, startY: 110 });
  const at = (y: number) => ({
    pointerId: 1,
    pointerType: 'touch',
    global: canvas.viewport.toScreen({ x: 0, y }),
    stopPropagation() {},
  });
  // A tap on the design beside the axis. The finger rolls a little.
  axis().onDragStart(at(115));
  // One unit of travel is not yet a drag, so the axis stays at 110 and doesn't jump to 116.
  axis().onDragMove(at(116));
  axis().onDragEnd(at(116));
  expect(axis().startY).toBe(110);
  axis().onDragStart(at(110));
  axis().onDragMove(at(150));
  // Sent through the display itself, which also proves that drawing has bound the handler. The
  // cancel puts back 110, the height before the drag.
  axis().axis!.emit('pointercancel', at(150) as never);
  expect(axis().startY).toBe(110);
  axis().onDragStart(at(110));
  // 500 lies past the end of the area and is cut to 220.
  axis().onDragMove(at(500));
  expect(axis().startY).toBe(220);
  axis().onDragMove(at(150));
  axis().onDragEnd(at(150));
  // The finger is already up, so this move must not count; otherwise 30 would be kept in place of
  // 150.
  axis().onDragMove(at(30));
  change('LASER_PLANE');
  expect([axis(), ext.centralAxis]).toEqual([undefined, undefined]);
  change('LASER_CYLINDER');
  // The height comes back from the laser's data. Close is enough, as the 150 went to screen units
  // and back.
  expect(ext.centralAxis?.centralAxisPosition.startY).toBeCloseTo(150);
});

it('the axis also leaves canvases that are not shown when the user turns to another machine', () => {
  const { canvas, ext } = open('LASER_CYLINDER');
  const { canvas: shown } = new CanvasDriver();
  // The axis stands on c1, which is now only in the list, while another canvas is the shown one.
  Object.assign(ext.dataSource!.canvasManager, { canvas: shown, canvasList: new Map([['c1', canvas]]) });
  ext.onInactivate();
  expect(canvas.getPluginByName('LASER_CYLINDER')).toBeUndefined();
});

it('the strip of the conveyor before the laser is shaded', () => {
  const { canvas } = open('CONVEYOR_EXTENSION');
  const { container } = canvas.getPluginByName('CONVEYOR_EXTENSION') as unknown as ConveyorMaskPlugin;
  expect(container!.children.map(({ x, width, height }) => [x, width, height])).toEqual([[0, 110, 220]]);
  expect(isShade(container!.children[0])).toBe(true);
});

it('the rotary axis is a green line of two pixels', () => {
  const { canvas } = open('LASER_CYLINDER');
  const { axis } = canvas.getPluginByName('LASER_CYLINDER') as unknown as LaserCylinderAxisPlugin;
  expect(axis!.getBounds().height).toBe(2);
  expect(isShade(axis)).toBe(true);
  expect((axis as unknown as Display).displayStyle?.fill).toMatchObject({ color: 0x28be44, alpha: 1 });
});
