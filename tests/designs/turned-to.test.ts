/*
 * Checks that a rotary axis goes with the canvas of the project, and not with the machine that
 * shows it. A helper connects two fake lasers, lets a switcher bind them in turn to one shared
 * project, and hands back actions that turn to a laser, open a canvas and drag the axis. The tests
 * play these in sequence and read the axis from a laser's own state.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { shallowRef } from 'vue';
import { CanvasDriver } from '@/canvas/testing/driver';
import type { LaserCylinderAxisPlugin } from '@/exts/laser/canvas/laser-cylinder-axis-plugin';
import type { SabloMaxDevice } from '@/exts/laser/device/sablo-max-device';
import { createFakeLaser, useFakePage } from '@/exts/laser/fake-laser';
import { DeviceSwitcher } from '@/main/device/manager/device-switcher';
import { DataSourceHolder } from '@/main/shell/project-data/data-source-holder';

useFakePage();
// The holder outlives a test. Left filled, it would send the next project into the `update` branch
// below, which gets no canvas.
afterEach(() => DataSourceHolder.clear());

const mode = 'LASER_CYLINDER';

/** Two lasers at a project with rotary designs. The first one is the current machine. */
async function openRotaryProject(...canvasIds: string[]) {
  const lasers = [createFakeLaser<SabloMaxDevice>(), createFakeLaser<SabloMaxDevice>()] as const;
  for (const laser of lasers) {
    vi.spyOn(laser, 'setKeepAliveMsg').mockReturnValue();
    await laser.onConnected();
  }
  const { canvas } = new CanvasDriver();
  const switcher = new DeviceSwitcher({
    currentInstanceId: shallowRef(''),
    findExt: (id) => lasers[Number(id)],
    bindProjectData: (ext) =>
      DataSourceHolder.dataSource ? DataSourceHolder.update(ext) : DataSourceHolder.init(ext, { canvas }),
    resetReconnects() {},
  });
  switcher.switchTo('0');
  // The project exists only after the first switch, which runs `init`. Later switches update this
  // same object, so the reference stays good.
  const project = DataSourceHolder.dataSource!;
  const openCanvas = (laser: SabloMaxDevice, canvasId: string) => {
    const change = { prevId: project.canvasId, nextId: canvasId, nextData: { mode } };
    project.canvasId = canvasId;
    laser.onCanvasIdUpdate(change as never);
  };
  for (const canvasId of canvasIds) {
    project.canvasId = canvasId;
    project.setDeviceMode({ value: mode, processingTypeList: [] });
    openCanvas(lasers[0], canvasId);
  }
  const dragAxis = (to: number) => {
    const axis = canvas.getPluginByName(mode) as unknown as LaserCylinderAxisPlugin;
    const at = (y: number) => ({
      pointerId: 1,
      pointerType: 'touch',
      global: canvas.viewport.toScreen({ x: 0, y }),
      stopPropagation() {},
    });
    // The drag starts on the axis itself, so from an axis at 110 a drag to 150 moves it by 40.
    axis.onDragStart(at(axis.startY));
    axis.onDragMove(at(to));
    axis.onDragEnd(at(to));
  };
  return { lasers, turnTo: (at: number) => switcher.switchTo(String(at)), openCanvas, dragAxis };
}

const axisOf = ({ centralAxis }: SabloMaxDevice) => centralAxis?.centralAxisPosition.startY;

test('a laser that the user turns to with a rotary design burns on its axis, and frames by scanning', async () => {
  const { lasers, turnTo } = await openRotaryProject('c1');
  turnTo(1);
  expect(axisOf(lasers[1])).toBe(110);
  expect(lasers[1].walkBorderParams.mode).toBe('scan');
});

test('each canvas keeps its axis, also when it is opened at another machine', async () => {
  const { lasers, turnTo, openCanvas, dragAxis } = await openRotaryProject('c1', 'c2');
  // The set-up opened c2 last, so 150 belongs to c2. Laser 0 then goes to c1, and the project
  // returns to c2 at laser 1 only.
  dragAxis(150);
  openCanvas(lasers[0], 'c1');
  turnTo(1);
  openCanvas(lasers[1], 'c2');
  turnTo(0);
  expect(axisOf(lasers[0])).toBeCloseTo(150);
});
