import { expect, test, vi } from 'vitest';
import { measureBoard, measureHeight } from '@/exts/PV220/checks/height-rules';
import { EMPTY_DTG_PLATE_Z, EMPTY_PLATE_Z } from '@/exts/PV220/model/open-constants';
import { preparePrints } from './prepared-print';
import { after, startTestPrinter } from './test-printer';

const printer = await startTestPrinter();
const { machine, turn, connect, watchHead } = printer;
const { connectPrepared, states } = preparePrints(printer);
const [LARGE, SMALL, GARMENT] = [1, 2, 3];
const OBJECT = 40;

test.each([
  ['UV_PRINT', LARGE, EMPTY_PLATE_Z - OBJECT],
  ['UV_PRINT', SMALL, EMPTY_PLATE_Z - OBJECT],
  ['DTG_PRINT', GARMENT, EMPTY_DTG_PLATE_Z - OBJECT],
  ['ROTATE_ATTACHMENT', LARGE, EMPTY_PLATE_Z - OBJECT],
])('%s on plate %i: the head finds what lies there at %i mm', async (mode, plate, height) => {
  const { ext } = await connect({ plate, objectHeight: OBJECT });
  ext.currentModeData = { mode, meshSize: plate };
  const measure = mode === 'ROTATE_ATTACHMENT' ? measureHeight : measureBoard;
  expect(await measure(ext)).toBe(true);
  expect(ext.deviceControl.getLiftHeightData()).toMatchObject({ is_detect: true, z_coord: height });
  await vi.waitFor(() => expect(machine.ways.phase?.()).toBe('idle'));
});

test('a known height is measured anew only when something else may lie there', async () => {
  const { ext, join, pullCable } = await connect({ plate: LARGE });
  ext.currentModeData = { mode: 'UV_PRINT', meshSize: LARGE };
  const moves = watchHead();
  const measures = async () => {
    moves.length = 0;
    expect(await measureBoard(ext)).toBe(true);
    return moves.length > 0;
  };
  expect(await measures()).toBe(true);
  expect(await measures()).toBe(false);
  const changes = {
    lid: async () => {
      turn({ lidOpen: true });
      await vi.waitFor(() => expect(ext.deviceInfo.lid).toBe(true));
      turn({ lidOpen: false });
      await vi.waitFor(() => expect(ext.deviceInfo.lid).toBe(false));
    },
    plate: async () => {
      turn({ plate: SMALL });
      await vi.waitFor(() => expect(ext.deviceInfo.pallet).toBe(SMALL));
    },
    lan: async () => {
      // The cloud is there all the time.
      for (const isLocal of [true, false, true]) ext.onConnectStatusChange(isLocal, true);
    },
    cable: async () => {
      pullCable();
      await join();
    },
  };
  for (const [name, change] of Object.entries(changes)) {
    await change();
    expect({ [name]: await measures() }).toEqual({ [name]: true });
  }
});

test.each(['cancel', 'lid', 'cable'])(
  '%s: a measurement ends at each of its steps, and the head stands still',
  async (danger) => {
    const { ext, join, pullCable } = await connect({ plate: LARGE });
    ext.currentModeData = { mode: 'UV_PRINT', meshSize: LARGE };
    const moves = watchHead();
    // Homing, the way to the first place, the first look, the second one.
    for (const ms of [60, 3500, 7000, 12_000]) {
      const measured = measureBoard(ext);
      await after(ms);
      if (danger === 'cancel') ext.orders.withdraw('job');
      if (danger === 'lid') turn({ lidOpen: true });
      if (danger === 'cable') pullCable();
      expect(await measured).toBe(false);
      // Nobody can stop what the printer is at without a cable.
      if (danger === 'cable') await after(5000);
      moves.length = 0;
      await after(5000);
      expect(moves).toEqual([]);
      expect(ext.deviceControl.getLiftHeightData()).toBeUndefined();
      turn({ lidOpen: false });
      if (danger === 'cable') await join();
      await vi.waitFor(() => expect(machine.ways.phase?.()).toBe('idle'));
    }
    expect(await measureBoard(ext)).toBe(true);
  },
);

test('after a measurement whose end nobody waits for the printer is known to be idle', async () => {
  const { ext } = await connect({ plate: LARGE });
  ext.currentModeData = { mode: 'ROTATE_ATTACHMENT' };
  const hasScanned = new Promise<void>((resolve) => {
    const modes: unknown[] = [];
    machine.on('report', ({ info }) => {
      modes.push((info as { mode?: string } | undefined)?.mode);
      if (modes.includes('Scan') && modes.at(-1) === 'Idle') resolve();
    });
  });
  const measured = measureHeight(ext);
  await hasScanned;
  // The app has heard of it, and not yet of what was found.
  await after(100);
  ext.orders.withdraw('job');
  expect(await measured).toBe(false);
  await after(3000);
  expect(ext.deviceInfo).toMatchObject({ currentDeviceMode: 'Idle', currentStatus: 'IDLE' });
});

test('a printer that has measured is known to be idle, also when it refuses to tell that once more', async () => {
  const { ext } = await connect({ plate: LARGE });
  ext.currentModeData = { mode: 'ROTATE_ATTACHMENT' };
  vi.spyOn(ext.apis!, 'syncDeviceState').mockRejectedValue(new Error('busy'));
  expect(await measureHeight(ext)).toBe(true);
  const idle = { currentDeviceMode: 'Idle', currentStatus: 'IDLE' };
  await vi.waitFor(() => expect(ext.deviceInfo).toMatchObject(idle));
});

test.each([
  ['the lid is open', { lidOpen: true }, {}],
  ['the lid was opened', { lidOpen: true }, { lidOpen: false }],
  ['the plate is another one', { plate: SMALL }, {}],
])('a print that is sent for another height does not begin: %s', async (_, change, changeBack) => {
  const { ext, state } = await connectPrepared();
  const { processingUpload: send } = ext.apis!;
  vi.spyOn(ext.apis!, 'processingUpload').mockImplementationOnce(async (request) => {
    turn(change);
    await after(500);
    turn(changeBack);
    return send(request) as never;
  });
  expect(await ext.processManager.startTask()).toMatchObject({ code: 0 });
  await vi.waitFor(() => expect(state().lastError).toContain('device.pv220.start_dropped_opened'));
  expect(await states()).toEqual([]);
});
