/*
 * Builds on the plain fake printer and lets orders take time, so that tests can follow a whole
 * run. Each order is written to a list, and those with a topic push a result through the normal
 * report path after `REPORT_MS`. Tests steer it through `faults`, `peripherals` and their own
 * `answers`, which replace the built-in ones of the same name.
 */
import { vi } from 'vitest';
import { createFakeUvPrinter } from './fake-printer';
import type { PushTopic } from './model/push-topics';
import type { UvRequest } from './uv-printer';

/** By order, the topic under which the printer reports its end. */
const reports: Partial<Record<UvRequest, PushTopic>> = {
  motionAbsoluteMove: 'MOVEMENT_CONTROL_RESULT',
  inkStackHeadCover: 'MOVEMENT_CONTROL_RESULT',
  printHeadPositionCtrl: 'MECHANICAL_ZERO_RESULT',
  scanStart: 'SCAN_RESULT',
  startPrintCalibration: 'CALIBRATION_RESULT',
  cleanPrintHead: 'CLEAN_RESULT',
  switchMoisturizingInk: 'CLEAN_RESULT',
};
/**
 * These are listed in `orders` too, but no report follows them.
 */
const silent = ['startCalibration', 'finishCalibration', 'cancelCalibration', 'stopMotion', 'cancelMeasure'];

const REPORT_MS = 1000;
const found = { is_detect: true, detect_code: 0, sta: 0, z_coord: 40, y_position: 0, mode: 4 };

type Answers = Record<string, (request: never) => unknown>;

/** A fake printer that does what it is told, and reports it a second later. `orders` lists what it was told. */
export function createMovingPrinter(answers: Answers = {}) {
  const orders: string[] = [];
  /** By order, what it reports instead of a success; "lost" reports nothing. */
  const faults: Partial<Record<UvRequest, object | 'lost'>> = {};
  // The same object is handed out at each question, so a test that changes it changes the next
  // answer.
  const peripherals = {
    lid: false,
    pallet: 1,
    filter: true,
    doors: [
      { type: 1, status: true },
      { type: 2, status: true },
    ],
  };
  const order = (name: UvRequest, topic?: PushTopic) => (request?: { data?: unknown }) => {
    const { data } = request ?? {};
    orders.push(data && !(data instanceof Blob) ? `${name} ${JSON.stringify(data)}` : name);
    // The fault is read when the order comes in, not when the report goes out: one that is set
    // afterwards counts only from the next order on.
    const { [name]: fault } = faults;
    if (topic && fault !== 'lost') {
      setTimeout(
        () => push(topic, { info: fault ?? (name === 'scanStart' ? found : { code: 0 }) }),
        REPORT_MS,
      );
    }
    return {};
  };
  const known: Answers = {
    getPeripheralStatus: () => peripherals,
    maintenanceTank: () => ({
      waste: { exist: true, level: 0 },
      moisturizing: [
        { exist: true, level: 0 },
        { exist: true, level: 0 },
      ],
    }),
    ...Object.fromEntries(
      Object.entries(reports).map(([name, topic]) => [name, order(name as UvRequest, topic)]),
    ),
    ...Object.fromEntries(silent.map((name) => [name, order(name as UvRequest)])),
    syncDeviceState() {
      // Only the last order counts: after `stopMotion` the next question brings the mode to Idle,
      // after `scanStart` it doesn't touch it. The question itself isn't listed, so it can be
      // repeated.
      if (/^(cancel|stop)/.test(orders.at(-1) ?? '')) ext.updateDeviceInfo({ currentDeviceMode: 'Idle' });
    },
    ...answers,
  };
  // The functions above use `ext` and `push`, but run only after this line has set them.
  const { ext, push } = createFakeUvPrinter(known as never);
  const read2Buffer = vi.fn(async (_path: string) => new ArrayBuffer(8));
  vi.spyOn(ext, 'fileHelper', 'get').mockReturnValue({ read2Buffer } as never);
  ext.updateDeviceInfo({ sku: 2, localConnected: true });
  const told = vi.spyOn(ext, 'emitExtMsg').mockReturnValue(undefined);
  return { ext, push, orders, faults, peripherals, read2Buffer, told };
}

export type MovingPrinter = ReturnType<typeof createMovingPrinter>;
