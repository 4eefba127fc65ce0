/*
 * Runs the initial, alignment and print calibrations against one simulated printer and disturbs
 * them with cancels, lost links, an open lid, a sleeping phone and lost answers. A table gives
 * each calibration the same small set of controls, so the shared tests can start it, wait for the
 * message of a step, disturb it there and check its result. Further tests cover what is peculiar
 * to one calibration. The printer is shared, so its phase has to return to idle, and changed times
 * or hooks are put back, before the next test relies on them.
 */
import { readFile } from 'node:fs/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { Ext } from '@/exts/PV220';
import { LID_KEY, LINK_LOST_KEY } from '@/exts/PV220/calibration/failures';
import type { StartAck } from '@/exts/PV220/calibration/resumable-calibration';
import { RequestError } from '@/main/device/wire/request-error';
import { sleepPhone } from '../fast-clock';
import { loseWork } from '../join-extension';
import { MachineRefusal } from '../request';
import { after, startTestPrinter } from './test-printer';

const { machine, turn, connect, watchHead } = await startTestPrinter();

type Printer = InstanceType<typeof Ext>;

/** A calibration as the native screens drive it. */
interface Drive {
  /**
   * Resolves when the start is accepted or refused. The end of the calibration comes later, as a
   * result message.
   */
  start(): Promise<StartAck>;
  /** Continues where the calibration has ended. */
  retry(): Promise<StartAck>;
  cancel(): unknown;
}

interface Calibration {
  /**
   * What the printer must be set to before this calibration is allowed to begin.
   */
  switches: object;
  /**
   * The common beginning of the message names, to which the tests add :state and :result.
   */
  messages: string;
  /** The field that names a step, and the steps. */
  field: string;
  /**
   * In the order in which the calibration reaches them, since a test waits for one after the
   * other.
   */
  steps: string[];
  /** After a cancel the calibration begins again from the start. */
  forgets?: boolean;
  /**
   * Binds the controls to one extension, as each test connects a new one.
   */
  drive(ext: Printer): Drive;
}

const openDoors = { plate: 1, frontDoorOpen: true, rearDoorOpen: true };
const calibrations: Record<string, Calibration> = {
  initial: {
    switches: { newFromBox: true, plate: 2 },
    ...{ messages: 'ext:initCali', field: 'phase' },
    steps: ['opticalPath', 'hdr', 'basePlateLeveling', 'printPlaneHeight'],
    forgets: true,
    drive({ initCalibration: service }) {
      return {
        start: () => service.startCalibration(),
        retry: () => service.retryCalibration(),
        cancel: () => service.reset(),
      };
    },
  },
  alignment: {
    switches: openDoors,
    ...{ messages: 'ext:scanAlign', field: 'step' },
    steps: ['printheadY', 'smallBoard', 'largeBoard'],
    drive({ scanAlign: service }) {
      return {
        start: () => service.startCalibration(),
        retry: () => service.retryCalibration(),
        cancel: () => service.cancel(),
      };
    },
  },
  print: {
    switches: openDoors,
    ...{ messages: 'ext:printCali', field: 'phase' },
    steps: ['homing', 'cleaning', 'measuring', 'printing'],
    // Here start also serves to continue, so both controls make the same call.
    drive({ printCali: service }) {
      return { start: () => service.start(), retry: () => service.start(), cancel: () => service.cancel() };
    },
  },
};

/**
 * Each disturbance with the code that the failed result has to carry.
 */
const dangers = { cancel: 'CANCELLED', cable: LINK_LOST_KEY, lid: LID_KEY } as const;
type Danger = keyof typeof dangers;

// Pairs the three calibrations with the three dangers, which gives nine tests.
test.each(
  Object.keys(calibrations).flatMap((name) =>
    (Object.keys(dangers) as Danger[]).map((danger) => [name, danger] as const),
  ),
)('%s calibration, %s: each step ends and is continued', async (name, danger) => {
  const { switches, messages, field, steps, forgets, drive } = calibrations[name]!;
  const { ext, join, pullCable, next } = await connect(switches);
  const calibration = drive(ext);
  const moves = watchHead();
  // Begins each round: a fresh start at first, and later whatever continues from the last
  // interruption.
  let begin = calibration.start;
  for (const step of steps) {
    // Both promises are made before the event they wait for, here before the start and below
    // before the disturbance, so a quick message is not missed.
    const reached = next(`${messages}:state`, { [field]: step });
    expect(await begin()).toEqual({ accepted: true });
    await reached;
    // Lets the step get under way, so that the disturbance falls inside it and not on its first
    // moment.
    await after(300);
    const ended = next(`${messages}:result`);
    if (danger === 'cancel') calibration.cancel();
    if (danger === 'cable') pullCable();
    if (danger === 'lid') turn({ lidOpen: true });
    const result = await ended;
    expect(result).toMatchObject({ success: false });
    // The print calibration names its code in code, the others in errorCode.
    expect(result.errorCode ?? result.code).toBe(dangers[danger]);
    // Moves made before the end are allowed. After it the head has to keep still for 5000 ms, even
    // though the calibration was stopped halfway.
    moves.length = 0;
    await after(5000);
    expect(moves).toEqual([]);
    // Removes the cause again; turning a lid that is already closed changes nothing for the other
    // dangers.
    turn({ lidOpen: false });
    if (danger === 'cable') await join();
    // The printer must have left the calibration before the next round, or the new start could
    // meet the old one.
    await vi.waitFor(() => expect(machine.ways.phase?.()).toBe('idle'));
    // After a cancel the initial calibration starts over and passes through its earlier steps
    // again to reach the next one. In the other cases it is continued.
    begin = forgets && danger === 'cancel' ? calibration.start : calibration.retry;
  }
  // A last round without any disturbance shows that the interruptions have left nothing behind
  // that prevents success.
  const ended = next(`${messages}:result`);
  expect(await begin()).toEqual({ accepted: true });
  expect(await ended).toMatchObject({ success: true });
});

test.each(Object.entries(calibrations))(
  '%s calibration that is cancelled during its checks does not begin',
  async (_, { switches, drive }) => {
    const { ext } = await connect(switches);
    const calibration = drive(ext);
    const moves = watchHead();
    // Not awaited, so that the cancel arrives while the start is still checking the printer.
    const started = calibration.start();
    await calibration.cancel();
    expect(await started).toEqual({ accepted: false, code: 'CANCELLED' });
    await after(5000);
    expect(moves).toEqual([]);
    // The cancel applies to that one start only and must not stop a later one.
    expect(await calibration.start()).toEqual({ accepted: true });
  },
);

test.each([
  ['initial', 20],
  ['alignment', 45],
  ['print', 45],
  ['print', 100],
] as const)('%s calibration goes on while the phone sleeps for %i s', async (name, seconds) => {
  const { switches, messages, field, steps, drive } = calibrations[name]!;
  const { ext, next } = await connect(switches);
  // The second step of each calibration, so the phone falls asleep in the middle of the work and
  // not during its checks.
  const reached = next(`${messages}:state`, { [field]: steps[1] });
  // Made before the phone sleeps, so that a result that comes right after waking is still heard.
  const ended = next(`${messages}:result`);
  expect(await drive(ext).start()).toEqual({ accepted: true });
  await reached;
  await after(300);
  sleepPhone(seconds);
  expect(await ended).toMatchObject({ success: true });
});

test.each(Object.entries(calibrations))(
  '%s calibration goes on after lost answers, one to each kind of request',
  async (_, { switches, messages, drive }) => {
    // This request may not be repeated: a screw would be turned twice.
    const answered = new Set(['passthroughMCode']);
    // Lets the requests of connecting and starting through, so that only answers during the
    // calibration are lost.
    let isBegun = false;
    const { ext, next } = await connect(switches, undefined, async ({ name }, _request, send) => {
      // The request is sent first, so the printer has carried it out although the phone hears of a
      // timeout. Repeating it must therefore do no harm.
      const answer = await send();
      if (!isBegun || answered.has(name)) return answer;
      // Noted by name before throwing, so that the repeated request gets its answer.
      answered.add(name);
      throw new RequestError('timeout', name);
    });
    const ended = next(`${messages}:result`);
    expect(await drive(ext).start()).toEqual({ accepted: true });
    isBegun = true;
    expect(await ended).toMatchObject({ success: true });
  },
);

test('a calibration can be cancelled and begun again if the printer never gets the order to move home', async () => {
  const { switches, messages, drive } = calibrations.print!;
  const { ext, next } = await connect(switches);
  const { start, cancel } = drive(ext);
  // Settles once the order to move home has timed out. The order is never sent on, and only the
  // first one is treated so.
  const isLost = new Promise<void>((resolve) => {
    vi.spyOn(ext.apis!, 'printHeadPositionCtrl').mockImplementationOnce(async () => {
      await after(10_000);
      resolve();
      throw new RequestError('timeout', 'home');
    });
  });
  // The first round is cancelled after the lost order. In the second isLost has long been settled
  // and the order goes through, so the same steps end in success.
  for (const result of [{ code: 'CANCELLED' }, { success: true }]) {
    const ended = next(`${messages}:result`);
    expect(await start()).toEqual({ accepted: true });
    await isLost;
    await after(1000);
    if (result.code) cancel();
    expect(await ended).toMatchObject(result);
    await after(1000);
  }
});

type Phone = Awaited<ReturnType<typeof connect>>;

/**
 * Two kinds of print that end with the user looking at the plate, each with the way to make it and
 * to cancel it.
 */
const prints: Record<string, { make(phone: Phone): Promise<object>; cancel(ext: Printer): unknown }> = {
  'charts of two heads': {
    async make({ ext, next }) {
      const ended = next('ext:printCali:result');
      await ext.printCali.start();
      return ended;
    },
    cancel: ({ printCali }) => printCali.cancel(),
  },
  'an inspection': {
    make: ({ ext }) => ext.nozzleInspection({ head: 1, plate: 'big', overrideFiles: ['uv1-position1'] }),
    cancel: (ext) => ext.cancelNozzleInspection(),
  },
};

test.each(Object.entries(prints))(
  'the heads are home when the user is asked to look at %s, and get there also after a cancel',
  async (_, { make, cancel }) => {
    const phone = await connect(openDoors);
    const { ext } = phone;
    onTestFinished(() => void delete machine.times.headMove);
    // While this is true the print runs to its end; afterwards each one is cancelled on the way
    // home.
    let isWanted = true;
    ext.overrideApis({
      // Slows the heads to 5000 ms only for the move that ends the calibration, so that there is
      // time to act while they travel home.
      async finishCalibration(send) {
        machine.times.headMove = 5000;
        await send!();
        delete machine.times.headMove;
        // Not awaited, so the request is answered first and the cancel follows 1000 ms later, with
        // the heads still under way.
        if (!isWanted) void after(1000).then(() => cancel(ext));
      },
    });
    expect(await make(phone)).toMatchObject({ success: true });
    expect(machine.ways.phase!()).toBe('idle');
    isWanted = false;
    expect(await make(phone)).toMatchObject({ success: false });
    // The result of the cancelled print arrives while the heads are still moving. The cancel must
    // not stop them, and 5000 ms later they stand at zero.
    expect(machine.ways.phase!()).toBe('motion');
    await after(5000);
    expect(await ext.apis!.getAxisPosition()).toEqual({ x: 0, y: 0, z: 0 });
  },
);

test('an alignment is continued only with the large plate and open doors', async () => {
  const { ext, next } = await connect(openDoors);
  const { scanAlign } = ext;
  const reached = next('ext:scanAlign:state', { step: 'smallBoard' });
  await scanAlign.startCalibration();
  await reached;
  const ended = next('ext:scanAlign:result');
  // Interrupts in the second step, so that there is something to continue.
  await scanAlign.cancel();
  await ended;
  // The user has cleaned the plate.
  for (const [change, code] of [
    [{ plate: 0 }, 'device.pv220.plate_mismatch'],
    [{ plate: 2 }, 'device.pv220.plate_mismatch'],
    [{ rearDoorOpen: false }, 'device.pv220.please_open_doors_before_calibration'],
  ] as const) {
    // Each case differs from the right conditions in one switch only, so the code belongs to that
    // switch.
    turn({ ...openDoors, ...change });
    expect(await scanAlign.retryCalibration()).toEqual({ accepted: false, code });
  }
  turn(openDoors);
  // The refusals have not used up the interrupted calibration; it can still be continued.
  expect(await scanAlign.retryCalibration()).toEqual({ accepted: true });
});

test('a printer that is calibrated again gets the same results as before', async () => {
  const { ext, next } = await connect({ newFromBox: true, plate: 2 });
  const found: unknown[] = [];
  for (let time = 0; time < 2; time++) {
    // Another phone has left this value.
    if (time) machine.configs.motionCaliZPlaneDegree = 'M2919 S0.300';
    const ended = next('ext:initCali:result');
    await ext.initCalibration.startCalibration();
    expect(await ended).toEqual({ success: true });
    found.push(machine.configs.motionCaliZPlaneDegree);
  }
  expect(found).toEqual(['M2919 S0.120', 'M2919 S0.120']);
});

test('a first calibration ends well though the first answer to each of its results gets lost', async () => {
  const { ext, next } = await connect({ newFromBox: true, plate: 2 });
  const { setDeviceConfig: write } = ext;
  const heard = new Set<string>();
  vi.spyOn(ext, 'setDeviceConfig').mockImplementation(async (values, options) => {
    // Writes before it throws, so the printer has the value and only the answer is lost. The
    // second write of the same values passes, as their text is already in heard.
    await write.call(ext, values, options);
    const text = JSON.stringify(values);
    if (heard.has(text)) return;
    heard.add(text);
    throw new Error('timeout');
  });
  const ended = next('ext:initCali:result');
  await ext.initCalibration.startCalibration();
  expect(await ended).toMatchObject({ success: true });
});

test('after a calibration that an opened lid ends on its way home the printer may move its heads there', async () => {
  const { ext, next } = await connect({ newFromBox: true, plate: 2 });
  const heard: string[] = [];
  ext.overrideApis({
    async printHeadPositionCtrl(send, _, request) {
      // Only the move of the Z axis is changed; the others go on as usual.
      if (request?.params?.axis !== 'Z') return send!(request);
      // Long enough that the heads are still on their way home when the lid opens.
      machine.times.headMove = 60_000;
      await send!(request);
      // Listens only from here on, so that earlier commands do not count.
      machine.on('command', ({ path }) => heard.push(path));
      turn({ lidOpen: true });
    },
  });
  onTestFinished(() => {
    delete machine.times.headMove;
    turn({ lidOpen: false });
  });
  const ended = next('ext:initCali:result');
  await ext.initCalibration.startCalibration();
  expect(await ended).toMatchObject({ failedPhase: 'basePlateLeveling', errorCode: LID_KEY });
  await after(5000);
  // The calibration has to be ended in the printer, but the move must not be stopped, since it
  // brings the heads home.
  expect(heard).toContain('/project/calibration/cancel');
  expect(heard).not.toContain('/project/control/stop-move');
});

test('the progress of adjusting the lights is not shown for the steps after it', async () => {
  const { ext, next } = await connect({ newFromBox: true, plate: 2 });
  const { initCalibration: service } = ext;
  const reached = next('ext:initCali:state', { phase: 'basePlateLeveling' });
  await service.startCalibration();
  await reached;
  // By the next step the values of the lights are back to nothing, so a page that shows them has
  // no old progress left.
  expect(service.state.hdr).toEqual({ channel: '', step: 0, totalSteps: 0, power: 0 });
  service.reset();
  await vi.waitFor(() => expect(machine.ways.phase?.()).toBe('idle'));
});

test('a printer that does not report the tilt of its plate keeps it', async () => {
  const { ext, next } = await connect({ newFromBox: true, plate: 2 });
  // A tilt that is already in the printer and must survive the failed calibration.
  const motionCaliZPlaneDegree = 'M2919 S0.300';
  Object.assign(machine.configs, { motionCaliZPlaneDegree });
  // Refuses the requests whose kv names the tilt and lets other answers pass unchanged.
  machine.distort = (_, answer, { data }) => {
    if (data?.kv?.includes?.('motionCaliZPlaneDegree')) throw new MachineRefusal(503, 'busy');
    return answer;
  };
  onTestFinished(() => {
    machine.distort = undefined;
  });
  const ended = next('ext:initCali:result');
  await ext.initCalibration.startCalibration();
  expect(await ended).toMatchObject({ success: false, failedPhase: 'basePlateLeveling' });
  expect(machine.configs).toMatchObject({ motionCaliZPlaneDegree });
});

// Each row holds the values to be kept and the request whose refusal makes the calibration fail
// after they are at stake.
test.each([
  ['the power of its lights', { cisLinearExposureDpi300: '{"r":18,"g":24,"b":30}' }, 'scanStart'],
  ['the tilt of its plate', { motionCaliZPlaneDegree: 'M2919 S0.300' }, 'passthroughMCode'],
])(
  'a calibration that fails leaves the printer %s, of which one answer was empty',
  async (_, kept, failing) => {
    const { ext, next } = await connect({ newFromBox: true, plate: 2 });
    Object.assign(machine.configs, kept);
    // Counts the answers that concern the kept values, so that just the first can be made empty.
    const asked = vi.fn();
    ext.overrideApis({
      async getConfigs(send, _, request) {
        const answer = await send!(request);
        if (!Object.keys(kept).some((name) => JSON.stringify(request).includes(name))) return answer;
        asked();
        // An empty answer must not be taken for a printer without the value, or there would be
        // nothing to put back after the failure.
        return asked.mock.calls.length === 1 ? {} : answer;
      },
      [failing]: () => Promise.reject(new Error('refused')),
    });
    const ended = next('ext:initCali:result');
    await ext.initCalibration.startCalibration();
    expect(await ended).toMatchObject({ success: false });
    // Without this the test would also pass if the calibration had never asked for the values.
    expect(asked).toHaveBeenCalled();
    expect(machine.configs).toMatchObject(kept);
  },
);

test.each([
  ['all links were lost: the power may have been off', 'links'],
  ['the LAN was lost', 'lan'],
  ['somebody has pushed the head', 'hand'],
  ['somebody has pushed the plate through a door', 'door'],
])('the axes come home again before a calibration goes on when %s', async (_, cause) => {
  const { ext, join, pullCable, next } = await connect({ newFromBox: true, plate: 2 });
  const isAll = cause === 'links';
  // In the case of all links the second one is off from the start, so that pulling the cable
  // leaves none. In the other cases it stays on.
  ext.onConnectStatusChange(true, !isAll);
  const { initCalibration: service } = ext;
  // Counts the reports of the axes coming home.
  const isHomed = vi.fn();
  machine.on('report', ({ module }) => module.includes('go-home') && isHomed());
  const reach = async (begin: () => Promise<StartAck>) => {
    const reached = next('ext:initCali:state', { phase: 'opticalPath' });
    expect(await begin()).toEqual({ accepted: true });
    await reached;
  };
  await reach(() => service.startCalibration());
  const ended = next('ext:initCali:result');
  if (isAll) pullCable();
  else if (cause === 'hand') turn({ lidOpen: true, alarm: 5031 });
  else if (cause === 'door') turn({ alarm: 5031 });
  else {
    // Only the first link goes, so the calibration ends although the extension is still connected
    // by the other.
    loseWork(machine);
    ext.onConnectStatusChange(false, true);
  }
  expect(await ended).toMatchObject({ success: false, failedPhase: 'opticalPath' });
  turn({ lidOpen: false });
  if (isAll) await join();
  else ext.onConnectStatusChange(true, true);
  // Forgets the homing of the first start, so that only what the continued calibration does is
  // counted.
  isHomed.mockClear();
  await reach(() => service.retryCalibration());
  // Once and no more: the position is unknown after the cause, and known again after one homing.
  expect(isHomed).toHaveBeenCalledOnce();
  service.reset();
  await vi.waitFor(() => expect(machine.ways.phase?.()).toBe('idle'));
});

test('a calibration ends when the user turns to another printer, where no cancel would reach it', async () => {
  const { ext, next } = await connect({ newFromBox: true, plate: 2 });
  const reached = next('ext:initCali:state', { phase: 'hdr' });
  await ext.initCalibration.startCalibration();
  await reached;
  const ended = next('ext:initCali:result');
  // The cancel has to reach the printer as part of this call, as the idle phase below shows.
  ext.onInactivate();
  expect(await ended).toMatchObject({ success: false, errorCode: 'CANCELLED' });
  await vi.waitFor(() => expect(machine.ways.phase?.()).toBe('idle'));
});

test('the values that the user has read off the charts are added to the calibration of this printer', async () => {
  const { ext, next } = await connect(openDoors);
  const { printCali: service } = ext;
  // A reading of 11 is out of range while the -10 below is accepted, and 0.5 is refused as well.
  expect(await service.apply(11, 0)).toEqual({ accepted: false, code: 'PRINT_VALUE_OUT_OF_RANGE' });
  expect(await service.apply(0.5, 0)).toMatchObject({ accepted: false });
  const ended = next('ext:printCali:result');
  expect(await service.apply(3, -10)).toEqual({ accepted: true });
  // The accepted readings are still being applied, so another start is turned away until the
  // result has come.
  expect(await service.start()).toEqual({ accepted: false, code: 'PRINT_DEVICE_BUSY' });
  expect(await ended).toEqual({ op: 'apply', success: true });
  const written = JSON.parse(await readFile(machine.files.path(3, 'printerCali.json'), 'utf8'));
  // The file holds the readings as its offset, with fixOffset beside them.
  expect(written).toMatchObject({ headOffset: { X: 3, Y: -10 }, fixOffset: { headY: 66.2 } });
  expect(service.getContext()).toEqual({ sku: 2, printCaliComplete: true, eligible: true });
});

test('readings count only once when the user enters them again because the page was closed too early', async () => {
  const offset = async () =>
    JSON.parse(await readFile(machine.files.path(3, 'printerCali.json'), 'utf8')).headOffset;
  const first = await connect(openDoors);
  const { X, Y } = await offset();
  const expected = { X: X + 1, Y: Y + 2 };
  // This phase comes after the readings have been written, so the file already has them while the
  // result is still open.
  const sent = first.next('ext:printCali:state', { phase: 'resetting' });
  expect(await first.ext.printCali.apply(1, 2)).toEqual({ accepted: true });
  await sent;
  // A copy of the phone's storage from before the end, as it would be if the page were closed now.
  // What close may still store does not get into it.
  const stored = new Map(first.stored);
  expect(await offset()).toEqual(expected);
  await first.close();
  const { ext, next } = await connect(openDoors, stored);
  // The first repeat finds its readings already counted and leaves the sum alone; the next one is
  // a new entry and adds to it. From 3, -10 the offset goes to 4, -8, stays there, and then
  // becomes 5, -6.
  for (const again of [expected, { X: X + 2, Y: Y + 4 }]) {
    const ended = next('ext:printCali:result');
    expect(await ext.printCali.apply(1, 2)).toEqual({ accepted: true });
    expect(await ended).toMatchObject({ success: true });
    expect(await offset()).toEqual(again);
  }
});
