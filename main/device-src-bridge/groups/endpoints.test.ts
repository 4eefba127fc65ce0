/*
 * Calls the endpoints that serve the pages and checks the answer code, the data and which machine
 * was touched. One surface is started for all tests; a test puts plain objects in place as
 * machines with load, the active one first, and then sends a url and a payload through call. The
 * first block derives payloads and answers for the whole registry from its zod schemas. The later
 * ones pin down single rules, many of them about which of several loaded machines a command may
 * reach. What load and access have set stays until it is set again, so a test has to put its own
 * scene in place before it calls.
 */
import { describe, expect, test, vi } from 'vitest';
import * as z from 'zod';
import { BusinessError } from '@/common/business-error';
import { Orders } from '@/ext-framework/contract/orders';
import { able, modelOf, startSurface } from './fake-surface';

/**
 * The surface is awaited at the top level because describe.each needs the filled registry while
 * the tests are still being collected, before a hook such as beforeAll would run.
 */
const { access, endpointRegistry, log, call, load } = await startSurface();

/**
 * The part of JSON Schema that sampleOf reads. Keywords outside it, such as limits of length or
 * range, have no influence on the sample.
 */
interface JsonSchema {
  /** A list if the value may also be null. */
  type?: string | string[];
  enum?: unknown[];
  anyOf?: JsonSchema[];
  required?: string[];
  properties?: Record<string, JsonSchema>;
}

/** The smallest valid value. */
function sampleOf(schema: z.ZodType): unknown {
  // Keyed by the type names of JSON Schema. An object has no entry here, so it falls through to
  // the last step, which builds it from its properties.
  const samples: Record<string, unknown> = {
    string: 'text',
    number: 1,
    integer: 1,
    boolean: true,
    array: [],
  };
  // Calls itself for alternatives and properties. The order of the cases matters: alternatives and
  // fixed values have to be looked at before the bare type.
  const sample = ({ type, enum: values, anyOf, required = [], properties }: JsonSchema): unknown => {
    // One alternative is enough for a valid value, so the others of a union are not exercised by
    // these samples.
    if (anyOf) return sample(anyOf[0]!);
    // An enum of strings also carries the type string, and 'text' would hardly be one of its
    // values.
    if (values) return values[0];
    // flat brings both forms of type into one list: ['string', 'null'] gives 'string', and a
    // schema without type gives the empty default, which ends as an empty object.
    const [kind = ''] = [type].flat();
    if (kind in samples) return samples[kind];
    // Optional properties are left out, so an endpoint has to cope with the barest payload that
    // its schema allows.
    return Object.fromEntries(required.map((name) => [name, sample(properties![name]!)]));
  };
  // The input side is what a caller has to send, so a field with a default is not required. A type
  // that JSON Schema can't express becomes an open schema instead of an exception, and its sample
  // is {}.
  return sample(z.toJSONSchema(schema, { io: 'input', unrepresentable: 'any' }) as JsonSchema);
}

// The registry is spread into a list of endpoints, so a newly registered one gets both tests
// without a change here.
describe.each([...endpointRegistry.values()])('$url', ({ url, request, response }) => {
  const payload = sampleOf(request);

  test('answers as declared', async () => {
    // The fakes are given a sample of the response schema, so an endpoint that passes on what a
    // service answers can meet its own declaration at the end.
    const result = sampleOf(response);
    const service = able({}, result);
    // The sample of a string is 'text', so a payload that names a configuration asks for one of
    // that name. It has to exist here, next to the one for uploads, or the answer would be an
    // error.
    const checker = { device: { configs: { text: {}, uploadGCode: {} }, rules: {} } };
    const accessories = { firmwareUpgrade: service };
    const apis = able({ getHeadPosition: async () => ({ X: 1, Y: 2 }) }, result);
    const parts = { apis, md: service, gcodeBuilder: service, processManager: service, accessories };
    const sablo = {
      focus: service,
      frame: service,
      job: service,
      processingJob: service,
      deviceCommandPort: service,
      deviceSettings: service,
    };
    const setUp = {
      inkGuide: able({ confirmNeedleBreak: async () => 'done' }, result),
      onboarding: service,
      initCalibration: service,
      scanAlign: service,
      printCali: service,
    };
    const printer = {
      setBackgroundImg: async () => ({ success: true, localFilePath: 'plate.jpg' }),
      preview3d: { prepare: async () => ({ ok: true, data: result }) },
    };
    // The model follows from the url: the part before the first slash is looked up in modelOf, and
    // CM420 is taken where there is no entry. Endpoints that are bound to one model would
    // otherwise refuse this machine.
    load(
      able(
        {
          ...parts,
          ...sablo,
          ...printer,
          ...setUp,
          minimizedProcessManager: service,
          checker,
          deviceInfo: {},
          isHeadAtJob: false,
          instanceId: 'one',
          id: modelOf[url.split('/')[0]!] ?? 'CM420',
        },
        result,
      ),
    );
    access.setExtService(service as never);
    // isAtWork has to say no by itself, as a machine that is at work elsewhere can't be removed
    // from the account and ble/unBindDevice would answer COMMON_BUSY.
    access.setConfigWifi(able({ isAtWork: async () => false }, result) as never);
    access.setProcessingService(service as never);
    const { code, data } = await call(url, payload);
    expect(code).toBe('SUCCESS');
    // The issues are compared instead of the success flag, so that a failure shows which fields do
    // not fit the declaration.
    expect(response.safeParse(data).error?.issues).toBeUndefined();
  });

  test('refuses a garbled payload and says who is missing', async () => {
    // Nothing is loaded and the three services are taken away. They were set by the test before
    // and would still be there otherwise.
    load();
    access.setExtService(undefined as never);
    access.setConfigWifi(undefined as never);
    access.setProcessingService(undefined as never);
    // Payload and machine are both wrong here. The answer names the payload, so it has to be
    // checked before a machine is looked for.
    expect(await call(url, 'garbled')).toMatchObject({ code: 'INVALID_PAYLOAD', data: null });
    const { code } = await call(url, payload);
    // The page shares the project itself, without a device.
    expect(code).toMatch(url === 'shareProject' ? 'SUCCESS' : /^(NO_ACTIVE_DEVICE|SERVICE_NOT_AVAILABLE)$/);
  });
});

// The payloads are valid for their endpoints, so a refusal can't come from the schema.
test.each([
  ['cm420/setFillLight', { name: 'near', brightness: 100 }],
  ['cm420/clearDeviceData', undefined],
  ['ew/clearDeviceData', undefined],
  ['fennowm/startWalkBorder', { gcode: 'G0X1' }],
])('%s leaves a machine of another model alone', async (url, payload) => {
  const operation = vi.fn();
  const operations = ['setFillLight', 'clearDeviceData', 'startWalkBorder'];
  // The machine does have the methods, all three being the same mock. The refusal must therefore
  // come from its model, and a call under any of the names would be noticed.
  load({ id: 'LR380', ...Object.fromEntries(operations.map((name) => [name, operation])) });
  expect((await call(url, payload)).code).toBe('METHOD_NOT_AVAILABLE');
  expect(operation).not.toHaveBeenCalled();
});

// The columns are the url, the model of the machine that is meant, whether it is connected and, if
// it isn't isInProcessing, the flag that shows its work.
test.each([
  ['fennowm/cancelProcess', 'FennowMax', true],
  ['fennowm/pauseProcessing', 'FennowMax', true],
  ['lr310/cancelProcessing', 'LR350', true],
  // Between two steps of its job the machine reports that it is idle.
  ['lr310/cancelProcessing', 'LR350', true, 'isHeadAtJob'],
  ['lr310/pauseProcessing', 'LR310', true],
  ['pv/cancelProcessing', 'PV220', true],
  ['fennowm/cancelProcess', 'FennowMax', false],
  ['cm420/cancelProcessingAfterFlame', 'CM420', true],
  ['cm420/cancelProcessingAfterFlame', 'CM420', false],
])(
  '%s stops the working %s (connected: %s), and never the active machine of another model',
  async (url, id, connected, work = 'isInProcessing') => {
    // All ways to stop a machine lead to one mock, so the test counts stops without fixing which
    // method a model uses for it.
    const machine = (members: object) => {
      const stop = vi.fn(async () => undefined);
      const port = { cancelProcessing: stop, pauseProcessing: stop };
      const ext = {
        ...port,
        cancelProcessingAfterFlame: stop,
        deviceErrorManager: {},
        deviceCommandPort: port,
        stopWalkBorder: stop,
        job: { state: {}, cancel: stop },
      };
      return { stop, ext: { ...ext, ...members } };
    };
    // Three candidates: the active one works but is of another model, the second has the right
    // model but no work, and the third has both. Only the third may be stopped.
    const active = machine({ id: 'LR380', isInProcessing: true });
    const idle = machine({ id, connected });
    const meant = machine({ id, connected, [work]: true });
    load(active.ext, idle.ext, meant.ext);
    expect((await call(url, {})).code).toBe(connected ? 'SUCCESS' : 'COMMON_DISCONNECTED');
    const stops = [active, idle, meant].map(({ stop }) => stop.mock.calls.length);
    // Number turns the flag into the expected count: [0, 0, 1] with a connection and [0, 0, 0]
    // without one, when the call fails with COMMON_DISCONNECTED.
    expect(stops).toEqual([0, 0, Number(connected)]);
  },
);

test('a cancelled scan ends on the printer that scans, and the head of the active printer stops, too', async () => {
  // A promise runs its executor at once, so end is already the real resolver when the printer's
  // cancelCisScan uses it.
  let end = (_: object) => {};
  const picture = new Promise<object>((resolve) => {
    end = resolve;
  });
  const scanned = {
    deviceInfo: { snCode: 'ABC' },
    // The scan stays open until the cancel resolves it, as a real one would that is broken off
    // halfway.
    setBackgroundImg: () => picture,
    async cancelCisScan() {
      end({ success: false, code: 'CANCELLED' });
      return true;
    },
  };
  const cancelCisScan = vi.fn(async () => false);
  load({ cancelCisScan }, scanned);
  // Not awaited here, since the answer comes only after the cancel below. The serial number sends
  // the scan to the second printer, although the first is the active one.
  const scan = call('pv/setBackgroundImg', { processingMode: 'UV_PRINT', snCode: 'ABC' });
  // The active printer answers false and the scanning one true. One true is enough for the whole.
  expect((await call('pv/cancelCisScan')).data).toEqual({ cancelled: true });
  expect((await scan).code).toBe('CANCELLED');
  expect(cancelCisScan).toHaveBeenCalledOnce();
  // The scan is over, so the second printer is not asked any more. It would still answer true,
  // which is how the false proves it.
  expect((await call('pv/cancelCisScan')).data).toEqual({ cancelled: false });
});

test('a press that has deleted only a part of its data is no success', async () => {
  // The press doesn't throw but answers false, and the endpoint has to turn that into an error
  // code.
  load({ id: 'EW550', clearDeviceData: async () => false });
  expect((await call('ew/clearDeviceData')).code).toBe('COMMON_RESET_FAIL');
});

test('only the named machine is asked for a job of this phone', async () => {
  const machine = (snCode: string) => {
    const resumeLocalTask = vi.fn(async () => undefined);
    return { id: 'X', deviceInfo: { snCode }, processManager: { resumeLocalTask } };
  };
  const machines = [machine('ACT'), machine('ABC')] as const;
  load(...machines);
  // 'abc' has to find the machine 'ABC' regardless of case. 'GONE' finds none, which is no error
  // here but the answer null.
  for (const snCode of ['abc', 'GONE']) {
    expect(await call('pm/resumeLocalTask', { snCode })).toMatchObject({ code: 'SUCCESS', data: null });
  }
  const asked = machines.map(({ processManager }) => processManager.resumeLocalTask.mock.calls);
  // The machine is asked with the serial number in its own spelling, 'ABC', not in that of the
  // payload. The current machine is not asked in either round.
  expect(asked).toEqual([[], [['ABC']]]);
});

describe('a command that moves a machine', () => {
  const stops = ['pauseProcessing', 'cancelProcessing'];
  // The order counts: the commands are sent one after the other, and what a machine has noted is
  // compared with this list.
  const commands = ['startProcess', 'continueProcess', ...stops];
  // Each command notes its own name in one mock. With hasManager false, the spread of false adds
  // nothing, so the machine has no processManager at all.
  const machine = (snCode: string, hasManager = true) => {
    const moved = vi.fn();
    const processManager = Object.fromEntries(commands.map((name) => [name, async () => moved(name)]));
    return { moved, id: 'X', deviceInfo: { snCode }, ...(hasManager && { processManager }) };
  };

  // moves tells which machine is reached and fails gives the error code. If only is set, these
  // commands succeed and the others fail; without it a row succeeds or fails as a whole.
  test.each([
    { named: undefined, current: 'ACT', moves: 'current' },
    // This app itself sends null for unknown names. Calls that begin something refuse it, as the current machine may be
    // another one.
    { named: null, current: 'ACT', moves: 'current', only: stops, fails: 'INVALID_PAYLOAD' },
    { named: 'ABC', current: 'ACT', moves: 'other' },
    { named: 'abc', current: 'ACT', moves: 'other' },
    { named: 'act', current: 'ACT', moves: 'current' },
    { named: 'GONE', current: 'ACT', fails: 'COMMON_DISCONNECTED' },
    // The current machine has not told its serial number yet, so it may be the one that is named.
    { named: 'GONE', current: '', moves: 'current', only: stops, fails: 'COMMON_DISCONNECTED' },
    { named: 'PLAIN', current: 'ACT', fails: 'PROCESS_MANAGER_UNAVAILABLE' },
  ])(
    'reaches the right machine for $named while "$current" is the current one',
    async ({ named, current, moves, fails, only }) => {
      const machines = { current: machine(current), other: machine('ABC') };
      load(machines.current, machines.other, machine('PLAIN', false));
      for (const command of commands) {
        // For a named null, startProcess and continueProcess give INVALID_PAYLOAD, while
        // pauseProcessing and cancelProcessing give SUCCESS and are the two names that the current
        // machine has noted.
        const isCarriedOut = only ? only.includes(command) : !fails;
        expect((await call(`pm/${command}`, { snCode: named })).code).toBe(isCarriedOut ? 'SUCCESS' : fails);
      }
      for (const [name, { moved }] of Object.entries(machines)) {
        // The machine that is not meant must have noted nothing, also where the code was SUCCESS,
        // since the code alone doesn't tell who moved.
        expect(moved.mock.calls.flat()).toEqual(name === moves ? (only ?? commands) : []);
      }
    },
  );
});

// The same null for snCode is let through by the two calls that stop and refused by the two that
// go on or begin, so this is settled for each endpoint and not for the field in general.
test.each([
  ['pv/stopHeadCooling', { snCode: null }, 'SUCCESS'],
  ['pv/stopHeadTempPolling', { snCode: null, owner: 'page' }, 'SUCCESS'],
  ['lr310/uploadGcode', { gcodePath: '', taskId: null }, 'SUCCESS'],
  ['pv/headTempContinue', { snCode: null }, 'INVALID_PAYLOAD'],
  ['pv/setBackgroundImg', { snCode: null, processingMode: 'UV_PRINT' }, 'INVALID_PAYLOAD'],
])(
  'a null for an unknown name is accepted by calls that stop or end something, and refused by others: %s with %o',
  async (url, payload, code) => {
    load(able({ id: 'LR310', processingJob: able() }, {}));
    expect((await call(url, payload)).code).toBe(code);
  },
);

// The middle part of a SabloMax id is a serial number. Ids of another form name no machine, even
// 'print_7_12' with its two underscores, and go to the active one.
test.each([
  { taskId: 'SabloMax_GONE_1766700000000', reaches: [], code: 'COMMON_DISCONNECTED' },
  // The machine has not told yet which job it has.
  { taskId: 'SabloMax_ABC_1766700000000', reaches: ['ABC'], code: 'SUCCESS' },
  { taskId: 'SabloMax_ACT_1766700000000', reaches: ['ACT'], code: 'SUCCESS' },
  { taskId: 'U17667', reaches: ['ACT'], code: 'SUCCESS' },
  { taskId: 'print_7_12', reaches: ['ACT'], code: 'SUCCESS' },
])('the cancel of $taskId, which no machine reports, reaches $reaches', async ({ taskId, reaches, code }) => {
  const reached: string[] = [];
  const machine = (snCode: string) => ({
    deviceInfo: { snCode },
    processManager: { cancelProcessing: async () => void reached.push(snCode) },
  });
  load(machine('ACT'), machine('ABC'));
  expect((await call('pm/cancelProcessing', { taskId })).code).toBe(code);
  expect(reached).toEqual(reaches);
});

test('a job is not made when another machine has become the current one meanwhile', async () => {
  // The change of machine happens inside the awaited call. When the handler goes on, the machine
  // that it began with is no longer the current one.
  const prepared = vi.fn(async () => load(able({ processManager: able() })));
  load({ processManager: { generateGcodeFromVyx: prepared } });
  const { code } = await call('pm/generateGcodeFromVyx', { vyxPath: 'a.vyx', canvasId: '1' });
  // The count of 1 shows that the call was really made before it was given up, and that it was not
  // repeated on the new machine.
  expect([code, prepared.mock.calls.length]).toEqual(['CANCELLED', 1]);
});

describe('the cancel of an upload', () => {
  // Each way to cancel ends in the same mock, and each way to send stays pending until endUpload.
  // So an upload can be kept on its way while another machine becomes active.
  const machine = (stage: string) => {
    const cancelled = vi.fn(async () => undefined);
    // Does nothing until a send has begun, so endUpload may also be called on a machine that has
    // sent nothing.
    let end = () => {};
    const send = () =>
      new Promise<void>((resolve) => {
        end = resolve;
      });
    const processManager = {
      startTask: send,
      startRipProcessForKws: send,
      cancelUploadGCode: cancelled,
      cancelRipTransfer: cancelled,
      cancelProcessing: cancelled,
    };
    // The object needs a name of its own because job.abandon reaches back to its orders. Those are
    // a real Orders object, so the rules about what is under way are not faked.
    const ext = {
      id: 'LR310',
      processManager,
      processingJob: { uploadJob: send },
      deviceCommandPort: { cancelProcessing: cancelled },
      job: { state: { stage }, cancelUpload: cancelled, abandon: () => ext.orders.withdraw('job') },
      orders: new Orders(),
    };
    // end is replaced at each send. Handing out end itself would give the caller the first, empty
    // function, so it is looked up at the time of the call.
    return { ext, cancelled, endUpload: () => end() };
  };
  // Each tuple holds the url that sends, its payload and the url that cancels. The title of the
  // test takes the last one by its index.
  const film = ['pv/startRipProcessForKws', {}, 'pv/cancelRipTransfer'] as const;
  const uv = ['pm/startTask', { params: {} }, 'pm/cancelUploadGCode'] as const;
  const printer = ['pm/startTask', { params: {} }, 'pm/cancelProcessing'] as const;
  const sablo = ['lr310/uploadGcode', { gcodePath: '' }, 'lr310/cancelProcessing'] as const;

  // sent is the machine that got the upload, active the one that is current when the cancel comes.
  // stage is the state of the active one; the optional flags change the scene before the cancel.
  test.each([
    { calls: film, stage: 'START_PROCESS', reaches: 'sent' },
    { calls: uv, stage: 'START_PROCESS', reaches: 'sent' },
    { calls: uv, stage: 'BEFORE_START', reaches: 'sent, active' },
    // The connection to the active machine is lost.
    { calls: uv, stage: 'DISCONNECT', isWaiting: true, reaches: 'sent, active' },
    { calls: uv, stage: 'DISCONNECT', reaches: 'sent' },
    // This call also ends frames and prepared jobs, so the idle machine gets it, too.
    { calls: sablo, stage: 'IDLE', reaches: 'sent, active' },
    // A printer fails when it has nothing to cancel.
    { calls: printer, stage: 'IDLE', reaches: 'sent' },
    { calls: printer, stage: 'IDLE', isPrepared: true, reaches: 'sent, active' },
    { calls: sablo, stage: 'START_PROCESS', reaches: 'active' },
    { calls: sablo, stage: 'FRAME_WORKING', reaches: 'active' },
    { calls: sablo, stage: 'DISCONNECT', reaches: 'active' },
    { calls: uv, stage: 'IDLE', isOver: true, reaches: 'active' },
    { calls: uv, stage: 'IDLE', isSentByPage: true, reaches: 'active' },
  ])('$calls.2 reaches the $reaches machine, the active one in $stage', async ({ calls, ...scene }) => {
    const [upload, job, cancel] = calls;
    const machines = { sent: machine('IDLE'), active: machine(scene.stage) };
    load(machines.sent.ext);
    const answer = call(upload, job);
    // Lets the upload get going on the first machine before the second one becomes active. The
    // upload itself can't be awaited, as it is still pending.
    await Promise.resolve();
    // Here the upload is finished before the cancel, so there is nothing left to end on the first
    // machine and the cancel goes to the active one.
    if (scene.isOver) {
      machines.sent.endUpload();
      await answer;
    }
    load(machines.active.ext, machines.sent.ext);
    const { orders, job: activeJob } = machines.active.ext;
    Object.assign(activeJob, { isWaiting: scene.isWaiting });
    // An order that has begun but is not sent stands for a prepared job. In the next line the
    // order is also sent, as if the page itself had done it.
    if (scene.isPrepared) orders.begin('job');
    if (scene.isSentByPage) orders.send('job', orders.begin('job'));
    expect(await call(cancel, {})).toMatchObject({ code: 'SUCCESS' });
    // Object.entries keeps the order in which the machines were written down, so 'sent, active'
    // can be compared as plain text.
    const reached = Object.entries(machines).filter(([, { cancelled }]) => cancelled.mock.calls.length);
    expect(reached.map(([name]) => name).join(', ')).toBe(scene.reaches);
    // Settles the upload so that no call is still open when the next test loads its machines.
    // Where it had already ended, resolving it again has no effect.
    machines.sent.endUpload();
    await answer;
  });

  test('reaches a machine without process manager', async () => {
    const { ext, cancelled } = machine('IDLE');
    // The port and the job can still cancel, and both count in the same mock. Being called once
    // means that one of these ways is used and not both.
    load({ ...ext, processManager: undefined });
    expect(await call('pm/cancelUploadGCode')).toMatchObject({ code: 'SUCCESS' });
    expect(cancelled).toHaveBeenCalledOnce();
  });

  test('ends what is being made for the active machine, too', async () => {
    const [sent, active] = [machine('IDLE'), machine('IDLE')];
    load(sent.ext);
    const answer = call('pm/startTask', { params: {} });
    await Promise.resolve();
    load(active.ext, sent.ext);
    // The program is begun but not sent, so the active machine has nothing to cancel itself. The
    // abort signal is how whoever makes the program learns of the end.
    const program = active.ext.orders.beginProgram('job');
    await call('pm/cancelUploadGCode');
    expect(program.aborted).toBe(true);
    sent.endUpload();
    await answer;
  });
});

// A machine that works on a job is left alone, one that frames is taken as the one meant, and with
// an idle one both are told.
test.each([
  { stage: 'START_PROCESS', ends: 'framed' },
  { stage: 'FRAME_WORKING', ends: 'active' },
  // The active machine may be about to start a frame.
  { stage: 'IDLE', ends: 'framed, active' },
])(
  'the end of a frame reaches the $ends machine while the active one is in $stage',
  async ({ stage, ends }) => {
    const machine = (state: string) => {
      const end = vi.fn(async () => undefined);
      const deviceCommandPort = { stopWalkBorder: end };
      const processingJob = { startWalkBorder: async () => undefined };
      // The command port and the frame share one mock, so either way of ending a frame counts as
      // reached.
      const frame = { isRunning: state === 'FRAME_WORKING', abandon: end };
      return {
        end,
        ext: { id: 'LR310', deviceCommandPort, processingJob, frame, job: { state: { stage: state } } },
      };
    };
    const machines = { framed: machine('IDLE'), active: machine(stage) };
    load(machines.framed.ext);
    // The start is finished before the machines change. The surface has to remember by itself
    // where the frame runs, since the stop carries no hint of it.
    await call('lr310/startWalkBorder', { gcode: 'G0X1' });
    load(machines.active.ext, machines.framed.ext);
    expect((await call('lr310/stopWalkBorder')).code).toBe('SUCCESS');
    const reached = Object.entries(machines).filter(([, { end }]) => end.mock.calls.length);
    expect(reached.map(([name]) => name).join(', ')).toBe(ends);
  },
);

test('a page of another model that closes late does not end the frame of the active machine', async () => {
  const frame = { isRunning: true, abandon: vi.fn(async () => undefined) };
  // The frame is started through the surface, so it is known there when the stop arrives. The stop
  // comes from the pages of another model and must not follow it.
  load({ id: 'CM420', startWalkBorder: async () => undefined, frame });
  expect((await call('cm420/startWalkBorder', { gcode: 'G0X1' })).code).toBe('SUCCESS');
  expect((await call('lr310/stopWalkBorder')).code).not.toBe('SUCCESS');
  expect(frame.abandon).not.toHaveBeenCalled();
});

test('the next step of a press calibration is refused when the user has turned to another press', async () => {
  // Gives names such as startVacuumCalibration. The distance has its word in another place and is
  // added by hand below.
  const names = ['start', 'confirm', 'cancel', 'autoSet'].map((name) => `${name}VacuumCalibration`);
  const press = (instanceId: string) => {
    const steps = [...names, 'setVacuumCalibrationDistance'].map((name) => [name, vi.fn()]);
    // Both presses are of the same model, so instanceId alone can tell that the calibration was
    // begun on the other one.
    return { id: 'EW550', instanceId, ...Object.fromEntries(steps) };
  };
  const [first, other] = [press('A'), press('B')] as const;
  const steps: [string, object?][] = [
    ['autoSetVacuumCalibration'],
    ['setVacuumCalibrationDistance', { distance: 3 }],
    ['confirmVacuumCalibration'],
  ];
  // The steps are sent one after the other, not at once, as they follow each other in a real
  // calibration.
  const codes = async () => {
    const answers = [];
    for (const [step, payload] of steps) answers.push((await call(`ew/${step}`, payload)).code);
    return answers;
  };
  const begin = () => call('ew/startVacuumCalibration', { mode: 'manual' });
  load(first, other);
  await begin();
  load(other, first);
  expect(await codes()).toEqual(['CANCELLED', 'CANCELLED', 'CANCELLED']);
  for (const [step] of steps) expect(other[step]).not.toHaveBeenCalled();
  // Unlike the steps, the cancel is accepted on a press where nothing was begun, so leaving the
  // page doesn't end in an error.
  expect((await call('ew/cancelVacuumCalibration')).code).toBe('SUCCESS');
  await begin();
  // After a new start on the active press the same steps go through, so the refusal hung on the
  // press and not on the steps.
  expect(await codes()).toEqual(['SUCCESS', 'SUCCESS', 'SUCCESS']);
});

test('a calibration page that the user has left does not change the laser that he has turned to', async () => {
  const laser = (instanceId: string) => {
    const called = vi.fn();
    // Makes a method that notes a name in order. The two abandon methods get names of their own,
    // which tells a calibration that was left from one that was cancelled by its page.
    const note = (name: string) => async () => called(name);
    const names = [
      ...['calibStartEngraving', 'calibCancelEngraving', 'calibSetOffset'],
      ...['focusWalkBorder', 'focusCancel'],
    ];
    const calls = Object.fromEntries(names.map((name) => [name, note(name)]));
    const services = {
      redBlueCalibration: { engraving: { abandon: note('marks left') } },
      focusCalibration: { engraving: { abandon: note('focus left') } },
    };
    return { called, instanceId, ...calls, ...services };
  };
  const [first, other] = [laser('A'), laser('B')] as const;
  const offsets = { redX: 1, redY: 1, blueX: 1, blueY: 1 };
  load(first, other);
  await call('lr/calibStartEngraving');
  // The user turns to the second laser while the marks of the first are still being engraved.
  load(other, first);
  for (const url of ['lr/calibCancelEngraving', 'lr/focusCancel']) {
    expect((await call(url)).code).toBe('SUCCESS');
  }
  expect((await call('lr/calibSetOffset', offsets)).code).toBe('CANCELLED');
  // This call was meant to end the frame on the first laser.
  expect((await call('lr/focusWalkBorder')).code).toBe('CANCELLED');
  // The first laser is not sent calibCancelEngraving but has its engraving abandoned, which is the
  // way for a page that is no longer in front.
  expect(first.called.mock.calls.flat()).toEqual(['calibStartEngraving', 'marks left', 'focus left']);
  // The other laser's own page may have started marks.
  expect(other.called.mock.calls.flat()).toEqual(['marks left', 'focus left']);

  // Forgets the two abandon calls from above, so that the last comparison starts empty.
  other.called.mockClear();
  await call('lr/calibStartEngraving');
  await call('lr/calibSetOffset', offsets);
  await call('lr/calibCancelEngraving');
  // On the laser where the page began, the cancel takes the direct way and nothing is abandoned.
  const own = ['calibStartEngraving', 'calibSetOffset', 'calibCancelEngraving'];
  expect(other.called.mock.calls.flat()).toEqual(own);
});

test('the calibration of one Fennow Max is never stored on another one', async () => {
  // Both writes would answer true, so an answer of false below comes from the endpoint and not
  // from the machine.
  const machine = (instanceId: string) => ({
    ...{ id: 'FennowMax', instanceId, uploadCalibLaserGcode: vi.fn() },
    setCalibData: vi.fn(async () => true),
    writeLaserCalibSn: vi.fn(async () => true),
    updateReactiveData: vi.fn(),
  });
  const [first, other] = [machine('A'), machine('B')];
  // The elements of the list are evaluated in turn, so the data is stored before the serial number
  // is written.
  const store = async () => [
    (await call('fennowm/setCalibData', { offset: 'R1X1Y1Z3' })).data,
    (await call('fennowm/writeCalibSn')).data,
  ];
  load(first, other);
  await call('fennowm/openCalibration');
  await call('fennowm/uploadCalibGcode', { focalLen: 3 });
  load(other, first);
  // The upload went to the first machine, so neither its data nor its serial number may be written
  // to the second. The refusal is an ordinary answer with ok false.
  expect(await store()).toEqual([{ ok: false }, { ok: false }]);
  await call('fennowm/closeCalibration');
  // Closing goes back to the machine on which the page was opened, although another one is active
  // by now.
  expect(first.updateReactiveData).toHaveBeenLastCalledWith('calibModalVisible', false);
  for (const method of [other.setCalibData, other.writeLaserCalibSn, other.updateReactiveData]) {
    expect(method).not.toHaveBeenCalled();
  }
  // An upload to the active machine ties the calibration to it. It need not be opened again for
  // that, and both writes succeed.
  await call('fennowm/uploadCalibGcode', { focalLen: 3 });
  expect(await store()).toEqual([{ ok: true }, { ok: true }]);
});

// Each row holds the url that begins a run, the one that continues it and the payload of the
// latter, which is undefined where none is needed.
test.each([
  ['pv/printCali/start', 'pv/printCali/apply', { x: 3, y: -2 }],
  ['pv/inkGuide/startNeedleBreak', 'pv/inkGuide/confirmNeedleBreak', { choices: { head1: 'ok' } }],
  ['pv/initCali/start', 'pv/initCali/retry', undefined],
  ['pv/scanAlign/start', 'pv/scanAlign/retry', undefined],
  ['pv/prepareResume', 'pv/startPowerDownResume', undefined],
])('the run that %s begins is continued only on its own printer', async (print, judge, judgement) => {
  // The printers share these services, so they differ in instanceId and in nothing that a service
  // could tell.
  const services = { printCali: able(), initCalibration: able(), scanAlign: able() };
  const printer = (instanceId: string) => able({ instanceId, ...services, inkGuide: able({}, 'done') });
  const [first, second, third] = [printer('A'), printer('B'), printer('C')];
  const answers = async (active: object) => {
    // The printer in question is put in front to make it active, so it is in the list twice.
    load(active, first, second, third);
    return (await call(judge, judgement)).code;
  };
  const begin = (ext: object) => {
    load(ext);
    return call(print);
  };
  for (const ext of [first, second]) await begin(ext);
  // Two runs can be open side by side: the one on the second printer has not ended that on the
  // first. The third printer has begun nothing and is refused.
  expect([await answers(first), await answers(second)]).toEqual(['SUCCESS', 'SUCCESS']);
  expect(await answers(third)).toBe('CANCELLED');
  // The first one's work is over, so this is meant for the second.
  await begin(second);
  // The first printer accepted the same call a moment ago and refuses it now, as the new run
  // belongs to the second.
  expect([await answers(first), await answers(second)]).toEqual(['CANCELLED', 'SUCCESS']);
});

// busy, resting, unheard and updated each name the machine that has this kind of work. a is the
// active one, b is loaded as well, and c is known to the account alone.
test.each([
  { removed: 'a', busy: 'a', code: 'COMMON_BUSY' },
  // Without its connection, nobody could stop this machine.
  { removed: 'b', busy: 'b', code: 'COMMON_BUSY' },
  { removed: 'b', busy: undefined, code: 'SUCCESS' },
  { removed: 'b', busy: 'b', connected: false, code: 'SUCCESS' },
  // Another phone is using a machine that this phone is not connected to.
  { removed: 'c', busy: 'c', code: 'COMMON_BUSY' },
  { removed: 'b', resting: 'b', code: 'COMMON_BUSY' },
  { removed: 'b', unheard: 'b', code: 'COMMON_BUSY' },
  { removed: 'b', updated: 'b', code: 'COMMON_BUSY' },
  { removed: 'b', updated: 'a', code: 'SUCCESS' },
])(
  'removing $removed from the account while $busy is at work, $updated updated, gives $code',
  async (row) => {
    const { removed, busy, resting, unheard, updated, code, connected } = row;
    const machine = (id: string) => {
      // hearState refers to ext, which is set by the time it runs. The machine named by unheard
      // looks idle until it is asked and reports its work only then, so a look at the last known
      // state is not enough.
      const ext = {
        deviceInfo: { id },
        isInProcessing: busy === id,
        isHeadAtJob: resting === id,
        delivery: { hearState: async () => Object.assign(ext, unheard === id && { isInProcessing: true }) },
        turns: { isAt: () => updated === id },
        connected,
      };
      return ext;
    };
    const machines = [machine('a'), machine('b')] as const;
    load(...machines);
    access.setExtService({ ext: () => machines[0] } as never);
    const unBindDevice = vi.fn();
    // For c there is no object in the list, so this question is the only source for its state.
    const isAtWork = async (id: string) => id === 'c';
    access.setConfigWifi({ unBindDevice, isAtWork } as never);
    expect((await call('ble/unBindDevice', { deviceId: removed })).code).toBe(code);
    // A refusal has to come before the removal, so in that case the account must not have been
    // touched.
    expect(unBindDevice).toHaveBeenCalledTimes(code === 'SUCCESS' ? 1 : 0);
  },
);

describe('an upload that the checks still hold back', () => {
  // Builds a machine whose checks wait until the returned function is called. That function can be
  // returned directly, as the executor has already replaced the empty one.
  const machine = (upload: () => Promise<boolean>) => {
    let allow = () => {};
    const checks = new Promise<void>((resolve) => {
      allow = resolve;
    });
    const orders = new Orders();
    const processManager = {
      async uploadGCode(run: (start: typeof upload) => Promise<unknown>) {
        await checks;
        await run(upload);
      },
      cancelProcessing: async () => orders.withdraw('job'),
      cancelUploadGCode: async () => orders.withdraw('job'),
    };
    load({ id: 'X', deviceInfo: { snCode: 'S1' }, orders, processManager });
    return allow;
  };

  test.each(['pm/cancelProcessing', 'pm/cancelUploadGCode'])('does not start after %s', async (cancel) => {
    const upload = vi.fn(async () => true);
    const allow = machine(upload);
    const uploading = call('uploadGCodeWithCheck', { autoStart: 1 });
    expect((await call(cancel, {})).code).toBe('SUCCESS');
    // The checks pass only now, after the cancel was answered. run is still called then and has to
    // see by itself that the job was withdrawn.
    allow();
    expect(await uploading).toMatchObject({ code: 'CANCELLED', msg: 'the job was cancelled' });
    expect(upload).not.toHaveBeenCalled();
    // The cancel counts for the upload that was waiting, not for later ones. The checks are open
    // by now, so this one goes straight through.
    expect((await call('uploadGCodeWithCheck', {})).data).toEqual({ success: 1 });
  });

  test('fails with a reason when it does not reach the machine', async () => {
    // The second pair of parentheses opens the checks at once. The upload rejects with false
    // instead of an Error, so there is no message to pass on and the endpoint has to give its own.
    machine(() => Promise.reject(false))();
    const msg = 'the job did not reach the machine';
    expect(await call('uploadGCodeWithCheck', {})).toMatchObject({ code: 'HANDLER_EXCEPTION', msg });
  });

  test('does not count as done when a newer one replaces it', async () => {
    // An upload that resolves to false has not thrown, but it is not done either, so the result
    // must not be taken from the missing error alone.
    machine(async () => false)();
    expect((await call('uploadGCodeWithCheck', {})).data).toMatchObject({ success: 0 });
  });
});

describe('a job of a model without process manager', () => {
  type Upload = (
    onProgress: (fraction: number) => void,
    onDone: () => void,
    onCheck: (result: string) => void,
  ) => Promise<unknown>;

  // The task manager and the interface give different task ids, 'job-1' and 'task-7', so a later
  // test can tell which source was asked.
  const laser = (uploadGCode: Upload = async () => {}) => ({
    id: 'LR310',
    instanceId: 'LR310:S1',
    deviceInfo: { snCode: 'S1' } as Record<string, unknown>,
    processing: { uploadGCode },
    taskManager: { getTask: () => ({ id: 'job-1' }) },
    resolveCheckCode: (key: string) => (key === 'isWorking' ? 'COMMON_BUSY' : undefined),
    getCurrentStatus: async () => 'BEFORE_START',
    apis: { getTaskId: async () => 'task-7' },
  });

  // The upload reports through its callbacks. The last row calls none of them and still resolves:
  // without onDone this is no success, and there is no reason to report.
  test.each<[string, Upload, object]>([
    [
      'that gets there',
      async (_, onDone, onCheck) => {
        onCheck('success');
        onDone();
      },
      { success: 1 },
    ],
    [
      'that a check refuses',
      async (_, _done, onCheck) => onCheck('isWorking'),
      { success: 0, failKey: 'isWorking', code: 'COMMON_BUSY', message: '' },
    ],
    [
      'that fails',
      async () => {
        throw new Error('lost');
      },
      { success: 0, message: 'lost' },
    ],
    [
      'that the connection refuses',
      async () => {
        // The code is taken from the cause and the message from the outer error, as the expected
        // outcome below shows.
        throw new Error('stopped', { cause: new BusinessError('COMMON_CLOUD_ONLY', 'only the cloud') });
      },
      { success: 0, code: 'COMMON_CLOUD_ONLY', message: 'stopped' },
    ],
    ['whose page the user has left', async () => {}, { success: 0, message: '' }],
  ])('an upload %s', async (_, upload, outcome) => {
    const uploadGCode = vi.fn(upload);
    load(laser(uploadGCode));
    const { data } = await call('uploadGCodeWithCheck', { ignoreKeys: ['flammability'] });
    expect(data).toEqual(outcome);
    // Looks for the options among the arguments regardless of their place, after the three
    // callbacks or elsewhere.
    expect(uploadGCode.mock.lastCall).toContainEqual({ ignoreKeys: ['flammability'], hasNoPage: true });
  });

  test('that is cancelled on its way has not failed', async () => {
    load(laser(() => Promise.reject(new Error('broken off'))));
    const uploading = call('uploadGCodeWithCheck', {});
    // The upload is bound to fail, but the order is withdrawn before its answer is awaited. The
    // cancel has to win over the error, or the user would see his own cancel as a failure.
    access.requireExt().orders.withdraw('job');
    expect((await uploading).code).toBe('CANCELLED');
  });

  test('is followed by its upload, then by the state of the machine', async () => {
    let end = () => {};
    // Reports 0.4 and then stays open, which is what the state shows as an uploadProgress of 40
    // until end is called.
    const ext = laser((onProgress) => {
      onProgress(0.4);
      return new Promise<void>((resolve) => {
        end = resolve;
      });
    });
    load(ext);
    const state = async () => (await call('pm/getProcessingState')).data;
    const uploading = call('uploadGCodeWithCheck', {});
    // Meanwhile the user sends a job to another machine of the same model, and then comes back.
    load({ ...laser(), instanceId: 'LR310:S2' });
    await call('uploadGCodeWithCheck', {});
    load(ext);
    // The progress is still 40 although the other machine has finished an upload since, so it is
    // kept for each machine. While the upload runs, the machine's own status BEFORE_START is not
    // shown.
    expect(await state()).toMatchObject({ stage: 'IDLE', uploadProgress: 40, taskId: 'job-1', snCode: 'S1' });
    end();
    await uploading;
    // With the upload over, stage and task id come from the machine instead: 'task-7' takes the
    // place of 'job-1'.
    expect(await state()).toMatchObject({ stage: 'BEFORE_START', uploadProgress: 0, taskId: 'task-7' });
    expect((await call('pm/resumeLocalTask', { snCode: 's1' })).data).toBeNull();
    // Before the start there was no job to resume and the answer was null. A paused one is
    // reported, but not as processing.
    ext.getCurrentStatus = async () => 'PAUSE_PROCESS';
    expect((await call('pm/resumeLocalTask', { snCode: 's1' })).data).toMatchObject({ isProcessing: false });
    expect((await call('pm/resumeLocalTask', { snCode: 's2' })).data).toBeNull();
  });
});

describe('a part of the set-up', () => {
  const refusal = { accepted: false, code: 'DEVICE_BUSY' };
  const busy = { startNeedleBreak: async () => refusal, start: async () => refusal };

  // The same refusal gets two treatments: for the ink guide it becomes an error of the call, while
  // the print calibration passes it on as data. The third call fails because the service itself
  // does not exist.
  test('that a busy printer refuses fails, but for the print calibration', async () => {
    load({ inkGuide: busy, printCali: busy });
    expect(await call('pv/inkGuide/startNeedleBreak')).toMatchObject({
      code: 'DEVICE_BUSY',
      msg: 'device is busy, cannot start ink-guide task',
    });
    expect((await call('pv/printCali/start')).data).toEqual(refusal);
    expect(await call('pv/initCali/start')).toMatchObject({
      code: 'METHOD_NOT_AVAILABLE',
      msg: 'initCalibration is not available on current ext',
    });
  });

  test('reports why it can’t begin', async () => {
    const scanAlign = { prepare: async () => ({ ok: false, code: 'DOORS_NOT_OPEN', i18nKey: 'doors' }) };
    const initCalibration = {
      prepare: async () => ({ ok: false, blockKey: 'lid' }),
      parkPrintHead: () => Promise.reject(new Error('stuck')),
    };
    load({ scanAlign, initCalibration });
    // The key of the text goes before the code: 'doors' is reported and not 'DOORS_NOT_OPEN'. The
    // next case has a blockKey, which ends up in the same field.
    expect((await call('pv/scanAlign/prepare')).data).toEqual({ ok: false, code: 'doors' });
    expect((await call('pv/initCali/prepare')).data).toEqual({ ok: false, code: 'lid' });
    // An exception becomes an ordinary answer with a general code. Its message 'stuck' is not
    // passed on to the page.
    expect((await call('pv/initCali/parkPrintHead')).data).toEqual({
      success: false,
      code: 'device.pv220.onboarding.init.unknown_error',
    });
  });
});

test('the checks of an action stop at the first that blocks', async () => {
  // Check and handler are mocks, so the test sees which rules were asked and whether the blocking
  // one was handled.
  const rule = (result: unknown) => ({ check: vi.fn(async () => result), handler: vi.fn() });
  // Skipped here, as the job may still be made anew.
  const ofJob = { ...rule(true), isOfJob: true };
  // odd answers 1, which is truthy but does not block in the first check below. The true of
  // isWorking does.
  const rules = { odd: rule(1), ofJob, isWorking: rule(true), later: rule(true) };
  const configs = { uploadGCode: { keys: () => ['unknown', 'odd', 'ofJob', 'isWorking', 'later'] } };
  load({ processManager: {}, checker: { device: { configs, rules } }, resolveCheckCode: () => undefined });

  const check = (configKey: string, ignoredKeys: string[] = []) =>
    call('checkDeviceConfig', { configKey, ignoredKeys });
  expect((await check('uploadGCode')).data).toEqual({ canUpload: 0, failedKey: 'isWorking' });
  expect(rules.isWorking.handler).toHaveBeenCalledOnce();
  expect(rules.later.check).not.toHaveBeenCalled();
  // With the two blocking keys ignored the check gets to the end. The key without a rule,
  // 'unknown', holds nothing up.
  expect((await check('uploadGCode', ['isWorking', 'later'])).data).toEqual({ canUpload: 1, failedKey: '' });
  // Each plain object inherits a member named constructor, so a lookup that doesn't ask for own
  // keys would find a configuration here.
  expect((await check('constructor')).code).toBe('CHECKER_CONFIG_NOT_FOUND');
  // The debugging call doesn't stop at the first block and lists all keys in order. It also counts
  // the 1 of odd and the rule of the job as blocked.
  expect((await call('debugUploadGCodeChecks')).data.checks).toEqual([
    { key: 'unknown', blocked: null, error: 'rule.check missing' },
    { key: 'odd', blocked: true },
    { key: 'ofJob', blocked: true },
    { key: 'isWorking', blocked: true },
    { key: 'later', blocked: true },
  ]);
});

test('accessories are reported in the form that the native pages expect', async () => {
  // The same object is used for the direct question and in deviceInfo, so the change further down
  // is seen through both.
  const purifier = { id: 'p', cartridgeLifeList: [90, null] };
  load({
    getAccessories: async () => {},
    getPurifierInfo: async () => purifier,
    deviceInfo: { FAN_INFO_KEY: { id: 'f', version: '2.0' }, PURIFIER_INFO_KEY: purifier },
  });
  // In this form an unknown value beside a known one becomes 0 and missing fields get defaults.
  // The direct question below leaves the null as it is.
  expect((await call('getAccessories', {})).data).toMatchObject({
    fan: { fanVersion: '2.0', fanGear: null, fanGearControl: 3, fanWrokMode: 0 },
    purifier: { purifierGear: '', cartridgeLifeList: [90, 0] },
  });
  expect((await call('getPurifierInfo', {})).data).toMatchObject({
    cartridgeLifeList: [90, null],
    exception: null,
  });

  // The purifier doesn't answer for a moment. The user must not think that he needs new filters.
  Object.assign(purifier, { cartridgeLifeList: [undefined, undefined] });
  // With no value known, the list becomes empty. Turning each into 0 as above would look like two
  // used-up cartridges.
  expect((await call('getAccessories', {})).data.purifier).toMatchObject({ cartridgeLifeList: [] });
});

test.each([
  { source: 'M10 20L40 20L40 60Z', program: 'G1', replaced: true },
  { source: 'M10 20L40 20L40 60Z', program: undefined, replaced: false },
  { source: 'garbled', program: 'G1', replaced: false },
  // The native screens send the last change a little late.
  { source: 'M10 20L40 20L40 60Z', program: 'G1', replaced: false, isEnded: true },
])(
  'framing $source by the program "$program" is replaced: $replaced',
  async ({ source, program, replaced, isEnded }) => {
    const orders = new Orders();
    // Withdraws the frame before the change arrives, so the late change finds nothing to replace.
    if (isEnded) orders.withdraw('frame');
    const reGeneralWalkBorderGcode = vi.fn(async (_outline: object) => program);
    const replaceWalkBorder = vi.fn();
    load({ gcodeBuilder: { reGeneralWalkBorderGcode }, replaceWalkBorder, orders });
    expect((await call('lr/replaceWalkBorder', { source })).data).toEqual({ replaced });
    // When no program came out, the machine must keep its frame, so it isn't called at all, not
    // even with undefined.
    expect(replaceWalkBorder.mock.calls).toEqual(replaced ? [[program]] : []);
    // The box is worked out from the path: x runs from 10 to 40 and y from 20 to 60, which gives a
    // width of 30 and a height of 40.
    const outline = { x: 10, y: 20, width: 30, height: 40, path: source };
    if (replaced) expect(reGeneralWalkBorderGcode).toHaveBeenCalledWith(outline);
  },
);

// The prompt needs a status that is exactly true, so the text 'true' is not enough. Either flag of
// the machine, or another job in front, also suppresses it.
test.each([
  [{ status: true }, {}, true],
  [{ status: 'true' }, {}, false],
  [{ status: true }, { mdMode: true }, false],
  [{ status: true }, { secondOffsetFlag: false }, false],
  [undefined, {}, false],
  [{ status: true }, {}, false, 'behind another job'],
])('after a power failure that left %o, with %o', async (answer, deviceInfo, shouldPrompt, next = '') => {
  // The fourth column is filled in the last row alone, so the job can go on in all the others.
  const powerFailure = { canGoOn: !next };
  load({ deviceInfo, powerFailure, apis: { getPowerResume: async () => answer } });
  expect((await call('lr/getPowerResume')).data).toMatchObject({
    shouldPrompt,
    raw: JSON.stringify(answer ?? null),
  });
});

// In the last row the answer still says true, but the mode changed to false while it was on its
// way. The newer value on the machine has to win over the older answer.
test.each([
  ['an answer without the mode leaves', {}, true],
  ['the machine switches', { mdMode: false }, false],
  ['a change during the question leaves', { mdMode: true }, false, { mdMode: false }],
])('%s the safety-key mode as %o', async (_, configs, mdMode, change?) => {
  const updateMode = vi.fn();
  const deviceInfo = { mdMode: true };
  const getConfigs = async () => {
    // Changes the machine between question and answer. Where a row gives no change, assigning
    // undefined does nothing.
    Object.assign(deviceInfo, change);
    return configs;
  };
  load({ deviceInfo, apis: { getConfigs }, md: { updateMode } });
  expect((await call('lr/refreshMdState')).data).toEqual({ mdMode });
  expect(updateMode).toHaveBeenCalledWith(mdMode);
});

test('a machine can also be connected by its record from the cloud', async () => {
  const connectExt = vi.fn();
  access.setExtService({ connectExt } as never);
  await call('connectExt', { deviceItem: { id: 7, sn: null, ip: '10.0.0.1' }, instanceId: null });
  // The number 7 becomes the text '7', and the nulls for sn and instanceId are not handed on as
  // null.
  expect(connectExt).toHaveBeenCalledWith({ id: '7', ip: '10.0.0.1' }, undefined);
});

test('networks are reported by their names, also those that come as records', async () => {
  const networks = ['home', { ssid: 'workshop', level: -40 }];
  load({ apis: { listWifi: async () => networks } });
  expect((await call('lr/listWifi')).data).toEqual({ list: ['home', 'workshop'] });
});

test('a laser at work is given no other network, in which nobody could stop it', async () => {
  const configWifi = vi.fn();
  load({ deviceInfo: {}, isInProcessing: true, apis: { configWifi } });
  expect((await call('lr/configWifi', { ssid: 'home', password: 'secret' })).code).toBe('COMMON_BUSY');
  // The refusal has to come before the request, as the machine might change its network as soon as
  // it gets one.
  expect(configWifi).not.toHaveBeenCalled();
});

test('credentials stay out of the log', async () => {
  const configWifi = vi.fn(async () => {
    // The error carries the request with it, as those of HTTP clients often do. Logging it whole
    // would write the password down.
    throw { message: 'refused', config: { data: { passwd: 'hunter2' } } };
  });
  load({ deviceInfo: {}, apis: { configWifi } });
  await call('lr/configWifi', { ssid: 'home', password: 'hunter2' });
  // The ssid is a number and the payload is refused, which is a second way to the log: here the
  // payload itself holds the password.
  await call('lr/configWifi', { ssid: 7, password: 'hunter2' });
  // One call in all shows that the second payload never got to the machine. The name of the
  // network is sent as username.
  expect(configWifi).toHaveBeenCalledExactlyOnceWith({ data: { username: 'home', passwd: 'hunter2' } });
  expect(JSON.stringify(log.mock.calls)).not.toContain('hunter2');
});

describe('with a serial number of a machine that is not loaded', () => {
  // Picks the endpoints whose request has an snCode, required or not, so a new one that takes a
  // serial number is covered without being listed here.
  const naming = [...endpointRegistry.values()].filter(({ request }) => {
    const { properties = {} } = z.toJSONSchema(request, {
      io: 'input',
      unrepresentable: 'any',
    }) as JsonSchema;
    return 'snCode' in properties;
  });
  // This call only asks. Its answer is that the current machine has no such job.
  const asksOnly = 'pm/resumeLocalTask';
  test.each(naming.filter(({ url }) => url !== asksOnly))(
    '$url leaves the current one alone',
    async ({ url, request }) => {
      // The current machine is made able to answer, so the refusal can't come from a missing
      // method but has to come from the serial number.
      load(able({ deviceInfo: { snCode: 'ACT' } }));
      access.setExtService(able() as never);
      // The name is set after the sample, which would otherwise put its own value there or leave
      // the optional field out.
      const payload = { ...(sampleOf(request) as object), snCode: 'GONE' };
      expect((await call(url, payload)).code).toBe('COMMON_DISCONNECTED');
    },
  );
});
