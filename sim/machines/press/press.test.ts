/*
 * Runs the app's press extension against simulated presses and a simulated cloud. Tests take
 * `ext`, the side of the app, and `machine`, the side of the press, from `connect`, act on one and
 * compare it with the other or with the events that `payloads` returns. Reports are lost by
 * silencing `deviceMqttMsgParsing`, and answers are lost, delayed or reordered by replacing
 * methods of `ext.apis`. Long waits run on a fast clock or on faked dates and intervals, which
 * have to be undone when the test finishes.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import type { FirmwareCheckResult } from '@/ext-framework/contract/firmware';
import { ew550Modes } from '@/exts/EW550/modes';
import { startFastClock } from '../fast-clock';
import { MachineRefusal } from '../request';
import { startPresses } from './test-press';

/**
 * One cloud serves the whole file, so what a test expects of `cloud.state` is measured against a
 * value taken earlier in that test, or read from the newest object.
 */
const { cloud, connect } = await startPresses();

/**
 * No favourite has index 11, so the simulated press stores this as a new material in its first
 * free slot, which is 4 beside the three favourites.
 */
const cup = { index: 11, id: 'cup', name: '咖啡杯' };

test('a press is known by its last reports', async () => {
  const { ext } = await connect();
  expect(ext.deviceInfo).toMatchObject({
    name: 'EW550',
    deviceCode: 'EW550',
    version: '1.0.12',
    accessoriesFirmware: { contentId: 'kws-ew550-firmware', contentVersion: '1.0.12' },
    status: { workStatus: 'P_IDLE' },
  });
  // A simulated press starts with the first of its favourites selected in each mode.
  expect(ext.getProcessConfigs('vacuum')).toMatchObject({ select: 1 });
  expect(await ext.getFontCapability()).toMatchObject({ supported: true, fontSizeLatched: false });
});

test('a press has the name that another phone has given it', async () => {
  const { ext } = await connect();
  ext.deviceMqttMsgParsing({ url: '/device/info', data: { info: { deviceName: 'Workshop' } } });
  expect(ext.deviceInfo.name).toBe('Workshop');
});

test('the language keeps the code of the app, whatever the press calls it', async () => {
  const { ext } = await connect();
  await ext.setLanguage('CH');
  await ext.initDeviceInfo();
  expect(ext.deviceInfo.language).toBe('CH');
  // The code of the press has two ways into the app, the answer to a question and a report. Both
  // are tried, and neither may replace CH by CN.
  ext.deviceMqttMsgParsing({ url: '/device/info', data: { info: { language: 'CN' } } });
  expect(ext.deviceInfo.language).toBe('CH');
});

test('what a press reports while the cloud looks up its last reports is newer than those', async () => {
  const { ext, machine, namesOf } = await connect();
  const { device } = cloud.state.devices.find(cloud.state.users[0]!, machine.model.cloudId)!;
  vi.spyOn(ext.apis!, 'getAllDeviceInfo').mockImplementationOnce(async () => {
    // The copy is taken before the deletion, so it still lists slot 2 when it is handed over
    // below. The deletion happens while the question is open, which makes its outcome newer than
    // the answer.
    const found = structuredClone(device.describe());
    await ext.deleteMaterial('hotpress', 2);
    return ext.takeLastReports(found) as never;
  });
  await ext.initDeviceInfo();
  const shown = ext.getProcessConfigs('hotpress').material?.map(({ name }) => name);
  // Had the older answer won, the deleted material would be back in the app while the press no
  // longer has it.
  expect(shown).toEqual(namesOf('hotpress'));
});

test('a unit or name that is changed while the cloud looks up the last reports stays', async () => {
  const { ext, machine } = await connect();
  const { device } = cloud.state.devices.find(cloud.state.users[0]!, machine.model.cloudId)!;
  // Starts from C, so that the F chosen during the lookup is a real change.
  await ext.setTemperatureUnit('C');
  vi.spyOn(ext.apis!, 'getAllDeviceInfo').mockImplementationOnce(async () => {
    const { attribute } = structuredClone(device.describe()) as {
      attribute: Record<string, { info: object }>;
    };
    // Writes the older unit into the copy outright, so the answer contradicts the F of the next
    // line whatever the cloud had stored by then.
    Object.assign(attribute['/device/info']!.info, { temperatureUnit: 'C' });
    await ext.setTemperatureUnit('F');
    await ext.setDeviceName('Workshop');
    return ext.takeLastReports({ attribute }) as never;
  });
  await ext.initDeviceInfo();
  expect(ext.deviceInfo).toMatchObject({ temperatureUnit: 'F', name: 'Workshop', version: '1.0.12' });
});

test('the late answer to an older question does not undo a new unit either, if the next question is still open', async () => {
  const { ext, machine } = await connect();
  const { device } = cloud.state.devices.find(cloud.state.users[0]!, machine.model.cloudId)!;
  const info = { temperatureUnit: 'F' };
  // Two answers of the cloud that differ in nothing but the unit: the older one says C, the newer
  // one F.
  const [before, after] = ['C', 'F'].map((temperatureUnit) => ({
    attribute: { ...device.describe().attribute, '/device/info': { info: { temperatureUnit } } },
  }));
  await ext.setTemperatureUnit('C');
  // Both delays start here, before any question is asked, so the two answers become ready at about
  // the same time. `shift` below gives the older one to the first question.
  const answers = [before, after].map((answer) => sleep(50).then(() => answer));
  vi.spyOn(ext.apis!, 'getAllDeviceInfo').mockImplementation(
    async () => ext.takeLastReports(await answers.shift()) as never,
  );
  const first = ext.initDeviceInfo();
  // The report of F arrives after the first question was asked and before the second. The C that
  // answers the first is therefore outdated, and the open second question must not be a reason to
  // accept it.
  ext.deviceMqttMsgParsing({ url: '/device/info', data: { info } });
  await Promise.all([first, ext.initDeviceInfo()]);
  expect(ext.deviceInfo.temperatureUnit).toBe('F');
});

test.each([
  { meanwhile: 'changed again on this phone', unit: 'C' },
  { meanwhile: 'changed again at the press', unit: 'C' },
  { meanwhile: 'read from an older copy of the cloud', unit: 'F' },
])('the unit in force is shown, though it is $meanwhile before a change is confirmed', async (row) => {
  onTestFinished(startFastClock());
  let isFirst = true;
  // Holds back the answer to the first write for 3 s, but only after the press has received it.
  // The press then already uses F while the app still waits for the confirmation.
  const { ext, machine } = await connect(async (entry, _, send) => {
    const answer = await send();
    if (entry.type !== 'put' || !isFirst) return answer;
    isFirst = false;
    await sleep(3000);
    return answer;
  });
  const { device } = cloud.state.devices.find(cloud.state.users[0]!, machine.model.cloudId)!;
  const before = structuredClone(device.describe());
  const reports = vi.spyOn(ext, 'deviceMqttMsgParsing');
  // In this row the app may learn of F from the answer alone, so that the older copy of the cloud
  // is the only other voice.
  if (row.unit === 'F') reports.mockReturnValue();
  const first = ext.setTemperatureUnit('F');
  await sleep(500);
  const data = { temperatureUnit: 'C' } as const;
  // Half a second into the wait one of three things happens: the app reads the copy from before
  // the change, the user picks C on this phone, or the press itself takes C. The last is done by
  // calling the handler of the machine directly, past the app. Only the older copy must lose
  // against F.
  if (row.unit === 'F') ext.takeLastReports(before);
  else if (row.meanwhile.endsWith('phone')) await ext.setTemperatureUnit(data.temperatureUnit);
  else machine.ways.calls!.new!['PUT /device/machineInfo']!(machine, { data } as never);
  await first;
  expect(ext.deviceInfo.temperatureUnit).toBe(row.unit);
});

test('of two quick choices of a unit the last one is shown, though the press reports neither by itself', async () => {
  const { ext } = await connect(async (_, __, send) => {
    const answer = await send();
    await sleep(50);
    return answer;
  });
  // Without reports the app has nothing but the two answers to go by.
  vi.spyOn(ext, 'deviceMqttMsgParsing').mockReturnValue();
  const first = ext.setTemperatureUnit('F');
  // 25 ms is half the time by which answers are held back, so the second choice is made while the
  // first is still unconfirmed. The late answer to F must not replace C.
  await sleep(25);
  await Promise.all([first, ext.setTemperatureUnit('C')]);
  expect(ext.deviceInfo.temperatureUnit).toBe('C');
});

test('a press at work does not count as free because a report leaves out its state', async () => {
  const { ext } = await connect();
  const report = (info: unknown) => ext.deviceMqttMsgParsing({ url: '/device/status', data: { info } });
  report({ workStatus: 'P_WORKING' });
  // A state that is null, empty or missing, and a report with no content, all say nothing about
  // the work. The state reported before has to stand after each of them.
  for (const info of [{ workStatus: null }, { workStatus: '' }, {}, null]) {
    report(info);
    await expect(ext.ensureIdle()).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  }
  // A proper report still ends the work, which shows that the refusals above came from the
  // remembered state and not from a press that is stuck.
  report({ workStatus: 'P_IDLE' });
  await ext.ensureIdle();
});

test.each([
  { lost: 'begins', workStatus: 'P_WORKING', code: 'COMMON_BUSY' },
  { lost: 'ends', workStatus: 'P_IDLE', code: undefined },
])(
  'a press can be removed only while it is free, though the report that its work $lost was lost',
  async (end) => {
    const { ext, machine } = await connect();
    onTestFinished(startFastClock());
    // Begins with the opposite state, heard by the app as usual, so that the switch made after the
    // silencing is a change that it has missed.
    machine.setSwitches({ pressing: end.lost === 'ends' } as object);
    await sleep(5000);
    const reports = vi.spyOn(ext, 'deviceMqttMsgParsing').mockReturnValue();
    machine.setSwitches({ pressing: end.lost === 'begins' } as object);
    await sleep(5000);
    reports.mockRestore();
    // The refusal is turned into a value, so one assertion serves both rows: a code when the press
    // is working, undefined when it is free. The app believes the opposite in each row and can be
    // right only by asking.
    const refusal = await ext.ensureIdle().catch((error) => error);
    expect(refusal?.code).toBe(end.code);
    expect(ext.deviceInfo.status).toEqual({ workStatus: end.workStatus });
  },
);

test('a press that heats is not shown as idle for long, though the report of its start was lost', async () => {
  onTestFinished(startFastClock());
  const { ext, machine } = await connect();
  const reports = vi.spyOn(ext, 'deviceMqttMsgParsing').mockReturnValue();
  machine.setSwitches({ pressing: true } as object);
  // The start falls into this second of silence. Afterwards the app hears again, but the report of
  // the change itself is not among what it has heard.
  await sleep(1000);
  reports.mockRestore();
  await vi.waitFor(() => expect(ext.deviceInfo.status?.workStatus).toBe('P_WORKING'));
});

test('a state that the press has just reported is not undone by the older one that the cloud still has', async () => {
  const { ext, machine } = await connect();
  const { device } = cloud.state.devices.find(cloud.state.users[0]!, machine.model.cloudId)!;
  // Taken while the press is idle. It plays the cloud that lags behind the report of P_WORKING.
  const before = structuredClone(device.describe());
  machine.setSwitches({ pressing: true } as object);
  await vi.waitFor(() => expect(ext.deviceInfo.status?.workStatus).toBe('P_WORKING'));
  // Replaced for good and not just once, so asking again brings the same old state and cannot help
  // the app out.
  vi.spyOn(ext.apis!, 'getAllDeviceInfo').mockImplementation(
    async () => ext.takeLastReports(before) as never,
  );
  await expect(ext.ensureIdle()).rejects.toMatchObject({ code: 'COMMON_BUSY' });
});

test('asking whether a press is free brings back no older settings', async () => {
  const { ext, machine } = await connect();
  const { device } = cloud.state.devices.find(cloud.state.users[0]!, machine.model.cloudId)!;
  // This copy still has slot 1 selected, as it is taken before the choice of slot 2.
  const before = structuredClone(device.describe());
  await ext.setSelect('hotpress', 2);
  vi.spyOn(ext.apis!, 'getAllDeviceInfo').mockImplementation(
    async () => ext.takeLastReports(before) as never,
  );
  await ext.ensureIdle();
  // `ensureIdle` is after the state of the press. Taking over the rest of the old answer as well
  // would turn the selection back to 1.
  expect(ext.getProcessConfigs('hotpress').select).toBe(2);
});

test('a press whose link is lost while it is being asked stays lost', async () => {
  const { ext } = await connect();
  // Not awaited, so the loss of the link falls between the question and its answer. An answer that
  // arrives afterwards must not make the press look connected again.
  const asked = ext.initDeviceInfo();
  ext.onDisconnect();
  await asked;
  expect(ext.deviceInfo.currentStatus).toBe('DISCONNECT');
});

test('two materials that are saved at the same time both keep their glyphs, and both are read back', async () => {
  const { ext, payloads, namesOf } = await connect();
  // Both saves need new glyphs and start together. If each built its package without knowing of
  // the other, the later one would lack the characters of the earlier name.
  await Promise.all([
    ext.setSelectAndConfig('hotpress', 11, [cup]),
    ext.setSelectAndConfig('vacuum', 11, [{ index: 11, id: 'box', name: 'صندوق 😀' }]),
  ]);
  expect([namesOf('hotpress').at(-1), namesOf('vacuum').at(-1)]).toEqual(['咖啡杯', 'صندوق 😀']);
  expect(ext.getProcessConfigs('hotpress').material?.at(-1)).toMatchObject({ name: '咖啡杯' });
  // The newest object in the cloud is read as text and has to contain the characters of both
  // names. The emoji is left out of the package, though the name itself is stored with it.
  const glyphs = Buffer.from([...cloud.state.objects.values()].at(-1)!).toString();
  for (const character of '咖啡صندوق') expect(glyphs).toContain(character);
  expect(glyphs).not.toContain('😀');
  const stages = ['PLANNING', 'BUILDING', 'PUSHING', 'WAITING_DEVICE', 'WRITING', 'VERIFYING'];
  // The stages come as two complete rows, one after the other. Mixed rows would mean that the two
  // saves had run at the same time.
  expect(payloads('ext:ew550:fontProgress').map((progress) => (progress as { stage: string }).stage)).toEqual(
    [...stages, ...stages],
  );
});

test('a material that an impatient user saves twice is added once', async () => {
  const { ext, namesOf } = await connect();
  const before = namesOf('hotpress');
  // The spread gives each tap an object of its own, so the second save can't be recognised as the
  // same by identity, only by its content.
  const save = () => ext.setSelectAndConfig('hotpress', 11, [{ ...cup }]);
  await Promise.all([save(), save()]);
  expect(namesOf('hotpress')).toEqual([...before, cup.name]);
});

test('a new material counts as saved, though the first answer when it is read back is lost', async () => {
  const { ext, namesOf } = await connect();
  const before = namesOf('hotpress');
  // Both are picked before the spying. The original is called with `ext` as its `this`, which
  // destructuring has detached.
  const { emitFontProgress, apis } = ext;
  vi.spyOn(ext, 'emitFontProgress').mockImplementation((stage) => {
    emitFontProgress.call(ext, stage);
    // Arms the failure only when the verification is announced. Reads before that stage work as
    // usual, and just the first read after it fails, so the app has to read once more.
    if (stage === 'VERIFYING') vi.spyOn(apis!, 'getConfigs').mockRejectedValueOnce(new Error('timeout'));
  });
  await ext.setSelectAndConfig('hotpress', 11, [cup]);
  expect(namesOf('hotpress')).toEqual([...before, '咖啡杯']);
});

// The second column tells whether the request reaches the press before the error is thrown. The
// first and the last row throw the same error, so the app can't tell them apart by it and has to
// look at the press.
test.each([
  ['is saved, though the answer is lost', true, ['Tin'], new Error('timeout')],
  ['is saved, though the cloud has not awaited the answer', true, ['Tin'], { code: 504 }],
  ['has failed when the press never got it', false, [], new Error('timeout')],
])('a new material %s', async (_, arrives, added, failure) => {
  const { ext, namesOf } = await connect();
  const before = namesOf('hotpress');
  const { setConfigs } = ext.apis!;
  vi.spyOn(ext.apis!, 'setConfigs').mockImplementationOnce(async (request) => {
    if (arrives) await setConfigs(request);
    throw failure;
  });
  const saving = ext.setSelectAndConfig('hotpress', 11, [{ index: 11, id: 'tin', name: 'Tin' }]);
  // Success and failure become true and false, so the same assertion fits every row: the promise
  // has to hold exactly when the material has arrived.
  expect(
    await saving.then(
      () => true,
      () => false,
    ),
  ).toBe(arrives);
  expect(namesOf('hotpress')).toEqual([...before, ...added]);
});

test('a material shows the temperature to which the press has limited it', async () => {
  const { ext, machine } = await connect();
  const calls = machine.ways.calls!.new!;
  const { 'PUT /device/configs': put } = calls;
  calls['PUT /device/configs'] = (press, request) => {
    // The limit is applied to a copy. Changing the request itself could alter objects that the app
    // still holds, and the test would pass without the app having read anything back.
    const limited = structuredClone(request);
    for (const material of limited.data.hotpress.material) material.Temp = Math.min(material.Temp, 210);
    return put!(press, limited);
  };
  const shown = () => ext.getProcessConfigs('hotpress').material!.find(({ index }) => index === 2)!;
  // 250 is sent and `Math.min` makes it 210 on the way into the press, so what the app shows must
  // come from the press and not from its own request.
  await ext.setSelectAndConfig('hotpress', 2, [{ ...shown(), Temp: 250 }]);
  await vi.waitFor(() => expect(shown()).toMatchObject({ Temp: 210 }));
});

test('a value that a press has only acknowledged is not shown as set for long', async () => {
  const { ext, machine } = await connect();
  onTestFinished(startFastClock());
  // The press answers as if all were well and stores nothing. The 120 degrees and the changed
  // automatic start then exist in the app alone, and both have to give way to what the machine
  // really holds.
  vi.spyOn(machine.ways.calls!.new!, 'PUT /device/configs').mockReturnValue({});
  await ext.setSelectAndConfig('hotpress', 2, [{ index: 2, id: 'hotpress-2', Temp: 120 }]);
  await ext.setAutoStart('hotbake', false);
  const shown = () => [ext.getProcessConfigs('hotpress'), ext.getProcessConfigs('hotbake')];
  await vi.waitFor(() => expect(shown()).toEqual([machine.configs.hotpress, machine.configs.hotbake]));
});

test('a value that a press has accepted is shown, though its answer and its report are lost', async () => {
  const { ext, machine } = await connect();
  const { setConfigs } = ext.apis!;
  vi.spyOn(ext.apis!, 'setConfigs').mockImplementationOnce(async (request) => {
    // Reports are silenced for just the duration of the write. The press has stored 220 by the
    // time the error is thrown, but the app has been told so by neither the answer nor a report.
    const reports = vi.spyOn(ext, 'deviceMqttMsgParsing').mockReturnValue();
    await setConfigs(request);
    reports.mockRestore();
    throw new Error('timeout');
  });
  const hotter = { index: 2, id: 'hotpress-2', Temp: 220 };
  await expect(ext.setSelectAndConfig('hotpress', 2, [hotter])).rejects.toThrow('timeout');
  // The call has failed, and yet the view has to reach the state of the press, which takes a
  // question of the app's own after the failure.
  await vi.waitFor(() => expect(ext.getProcessConfigs('hotpress')).toEqual(machine.configs.hotpress));
});

test('the unit that a press has taken is shown, though its answer and its report are lost', async () => {
  const { ext } = await connect(async (entry, _, send) => {
    // The other calls pass untouched, and the unit is sent before the error is thrown, so the
    // press works in F while the app sees a failed call.
    if (entry.name !== 'setTemperatureUnit') return send();
    const reports = vi.spyOn(ext, 'deviceMqttMsgParsing').mockReturnValue();
    await send();
    reports.mockRestore();
    throw new Error('timeout');
  });
  await expect(ext.setTemperatureUnit('F')).rejects.toThrow('timeout');
  await vi.waitFor(() => expect(ext.deviceInfo.temperatureUnit).toBe('F'));
});

test('a deleted material is not shown as chosen for long, though the report is lost', async () => {
  const { ext, machine } = await connect();
  onTestFinished(startFastClock());
  ext.fontSupportDeclared = false;
  // Silenced to the end of the test, so the view can be corrected only by asking the press.
  vi.spyOn(ext, 'deviceMqttMsgParsing').mockReturnValue();
  // Slot 1 is the selected one. With it gone, the simulated press selects the first material that
  // is left, slot 2, and copies it into slot 0. The app has to arrive at the same result.
  await ext.deleteMaterial('hotpress', 1);
  await vi.waitFor(() => expect(ext.getProcessConfigs('hotpress')).toEqual(machine.configs.hotpress));
});

test('the late answer to an older question does not hide what a press has accepted since', async () => {
  const { ext, machine } = await connect();
  onTestFinished(startFastClock(20));
  vi.spyOn(ext, 'deviceMqttMsgParsing').mockReturnValue();
  const { setConfigs, getConfigs } = ext.apis!;
  // The content of the answer is fixed when the question is asked, but it is delivered 2 s later.
  // A write in between makes it outdated on arrival.
  vi.spyOn(ext.apis!, 'getConfigs').mockImplementation(async () => {
    const answer = structuredClone(await getConfigs!());
    await sleep(2000);
    return answer as never;
  });
  // The first write never reaches the press, while the second is stored there and then fails with
  // the same code. To the app both taps look alike.
  const write = vi.spyOn(ext.apis!, 'setConfigs').mockRejectedValueOnce({ code: 504 });
  write.mockImplementationOnce(async (request) => {
    await setConfigs(request);
    throw { code: 504 };
  });
  for (let tap = 0; tap < 2; tap++) {
    await expect(ext.setAutoStart('hotbake', false)).rejects.toEqual({ code: 504 });
  }
  // Long enough for the delayed answers, including the one asked after the first tap, which still
  // has the old value. It must not hide what the second tap has stored.
  await sleep(5000);
  expect(ext.getProcessConfigs('hotbake')).toEqual(machine.configs.hotbake);
});

test('a press that has lost its glyphs still accepts the next write', async () => {
  const { ext, machine } = await connect();
  await ext.setSelectAndConfig('hotpress', 11, [cup]);
  // The reset takes the font of the simulated press back to sequence number 0, so a write that
  // still claims a higher one would be refused with 428.
  expect(await ext.clearDeviceData()).toBe(true);
  await ext.setSelect('hotpress', 2);
  // Four entries are expected: the copy of Mug in slot 0 and the three favourites. The cup is gone
  // with the reset.
  expect(machine.configs.hotpress).toMatchObject({
    select: 2,
    material: [{ index: 0, name: 'Mug' }, {}, {}, {}],
  });
});

test('a press that was reset shows no former choice, though its answer and its report are lost', async () => {
  const { ext, machine } = await connect();
  // Leaves the initial selection, so that the reset to slot 1 is a change which the app can miss.
  await ext.setSelect('hotpress', 2);
  vi.spyOn(ext, 'deviceMqttMsgParsing').mockReturnValue();
  const { clearDeviceData } = ext.apis!;
  // The press is really reset before the error is thrown. The app reports a failure and still must
  // not go on showing slot 2 as selected.
  vi.spyOn(ext.apis!, 'clearDeviceData').mockImplementationOnce(async () => {
    await clearDeviceData!();
    throw new Error('timeout');
  });
  expect(await ext.clearDeviceData()).toBe(false);
  expect(machine.configs.hotpress).toMatchObject({ select: 1 });
  await vi.waitFor(() => expect(ext.getProcessConfigs('hotpress')).toEqual(machine.configs.hotpress));
});

test("a new name is refused while the existing ones can't be read from the press", async () => {
  const { ext, machine, namesOf } = await connect();
  await ext.setSelectAndConfig('hotpress', 11, [cup]);
  // Counts the stored packages, to prove below that the refused save has not uploaded one.
  const before = cloud.state.objects.size;
  // This is the state after a connection in which the materials could not be read.
  for (const mode of ew550Modes) ext.deviceInfo = { [mode]: undefined };
  const { 'POST /device/configs': answer } = machine.ways.calls!.new!;
  // The read is refused and nothing else. Without the existing names the app can't know which
  // characters a new package must keep, so it has to stop before it builds one.
  machine.ways.calls!.new!['POST /device/configs'] = () => {
    throw new MachineRefusal(503, 'busy');
  };
  const tea = { index: 11, id: 'tea', name: '茶壶' };
  await expect(ext.setSelectAndConfig('vacuum', 11, [tea])).rejects.toMatchObject({ code: 503 });
  expect([cloud.state.objects.size, namesOf('vacuum').includes('茶壶')]).toEqual([before, false]);

  // Once the press can be read again, the same save goes through, and its package covers the cup
  // saved before as well as the new teapot.
  machine.ways.calls!.new!['POST /device/configs'] = answer!;
  await ext.setSelectAndConfig('vacuum', 11, [tea]);
  const glyphs = Buffer.from([...cloud.state.objects.values()].at(-1)!).toString();
  for (const character of '咖啡茶壶') expect(glyphs).toContain(character);
});

test('a press that answers without its materials still accepts a new one', async () => {
  const { ext, namesOf } = await connect();
  // The answer arrives but names no mode at all. Unlike a refusal, this must not block the save.
  vi.spyOn(ext.apis!, 'getConfigs').mockResolvedValue({} as never);
  await ext.setSelectAndConfig('hotpress', 11, [cup]);
  expect(namesOf('hotpress')).toContain('咖啡杯');
});

test('a choice that has waited for an hour, as the phone slept, no longer changes the press', async () => {
  const { ext, machine } = await connect();
  onTestFinished(() => void vi.useRealTimers());
  // Only the date is faked. Timers stay real, so the calls themselves go on as usual.
  vi.useFakeTimers({ toFake: ['Date'] });
  const { getConfigs } = ext.apis!;
  vi.spyOn(ext.apis!, 'getConfigs').mockImplementationOnce(async () => {
    // The clock jumps by 3,600,000 ms, which is one hour, while the write waits for this answer.
    // The user's wish is then too old to move a machine that somebody may be using in the
    // meantime.
    vi.setSystemTime(Date.now() + 3_600_000);
    return getConfigs!() as never;
  });
  const hotter = { index: 2, id: 'hotpress-2', Temp: 200 };
  await expect(ext.setSelectAndConfig('hotpress', 2, [hotter])).rejects.toMatchObject({
    code: 'COMMON_OPERATION_FAIL',
  });
  expect(machine.configs.hotpress).toMatchObject({ select: 1 });
});

/**
 * Three ways of touching slot 2, shared by the two tests below that put another material there
 * behind the app's back.
 */
const writes: [string, (ext: Press['ext']) => Promise<void>][] = [
  ['deletion', (ext) => ext.deleteMaterial('hotpress', 2)],
  ['choice', (ext) => ext.setSelect('hotpress', 2)],
  ['change', (ext) => ext.setSelectAndConfig('hotpress', 2, [{ index: 2, id: 'hotpress-2', Temp: 200 }])],
];

test.each(writes)('a %s does not hit another material whose report was lost', async (_, write) => {
  const { ext, machine, startApp } = await connect();
  const { ext: other } = await startApp();
  ext.fontSupportDeclared = false;
  vi.spyOn(ext, 'deviceMqttMsgParsing').mockReturnValue();
  // Emptying slot 2 and then saving a new material puts Tin into slot 2, as that is the first free
  // one. This phone hears nothing of it and still takes slot 2 for Mug.
  await other.deleteMaterial('hotpress', 2);
  await other.setSelectAndConfig('hotpress', 11, [{ index: 11, id: 'tin', name: 'Tin', Temp: 120 }]);
  await expect(write(ext)).rejects.toMatchObject({ code: 'COMMON_OPERATION_FAIL' });
  expect(machine.configs.hotpress).toMatchObject({ select: 1 });
  // The refusal is not enough: the app also has to show what the press holds by then, although
  // reports stay silenced.
  expect(ext.getProcessConfigs('hotpress')).toEqual(machine.configs.hotpress);
});

test('a choice does not hit another material either, though an earlier answer of the press was lost', async () => {
  const { ext, machine, startApp } = await connect();
  const { ext: other } = await startApp();
  onTestFinished(startFastClock(10));
  ext.fontSupportDeclared = false;
  // The first question never gets an answer. The choice of slot 3 goes through all the same, but
  // the app must not conclude from it that the materials need no more checking.
  vi.spyOn(ext.apis!, 'getConfigs').mockReturnValueOnce(new Promise(() => {}));
  await ext.setSelect('hotpress', 3);
  await sleep(1000);
  vi.spyOn(ext, 'deviceMqttMsgParsing').mockReturnValue();
  await other.deleteMaterial('hotpress', 2);
  // Tin takes the slot that Mug has left, so the number 2 now means another material than the one
  // this phone shows.
  await other.setSelectAndConfig('hotpress', 11, [{ index: 11, id: 'tin', name: 'Tin', Temp: 220 }]);
  await expect(ext.setSelect('hotpress', 2)).rejects.toMatchObject({ code: 'COMMON_OPERATION_FAIL' });
  // Slot 3 was not deleted, so the earlier choice still stands when the refused one has changed
  // nothing.
  expect(machine.configs.hotpress).toMatchObject({ select: 3 });
});

test.each(writes)(
  'a %s that has waited does not hit what another phone has put there meanwhile',
  async (_, write) => {
    const { ext, machine, startApp } = await connect();
    const { ext: other } = await startApp();
    const { getConfigs } = ext.apis!;
    // The other phone replaces Mug by Tin while this phone's question is open, and the answer is
    // read only after that. It therefore already shows Tin in slot 2.
    vi.spyOn(ext.apis!, 'getConfigs').mockImplementationOnce(async () => {
      await other.deleteMaterial('hotpress', 2);
      await other.setSelectAndConfig('hotpress', 11, [{ index: 11, id: 'tin', name: 'Tin', Temp: 120 }]);
      return getConfigs!() as never;
    });
    // Not awaited: this save is under way when the tested write is made. What the user meant by
    // slot 2 was settled before the exchange.
    const first = ext.setSelectAndConfig('vacuum', 11, [{ index: 11, id: 'box', name: 'Box' }]);
    await expect(write(ext)).rejects.toMatchObject({ code: 'COMMON_OPERATION_FAIL' });
    await first;
    const { select, material } = machine.configs.hotpress as { select: number; material: object[] };
    expect(select).toBe(1);
    // The temperature is checked along with the name. A change that went through would have left
    // the name Tin in place but made it 200.
    expect(material).toContainEqual(expect.objectContaining({ index: 2, name: 'Tin', Temp: 120 }));
  },
);

test('a press that never answers which materials it has only delays the first choice', async () => {
  const { ext, machine } = await connect();
  onTestFinished(startFastClock(10));
  ext.fontSupportDeclared = false;
  // Each question gets the same promise, which never settles, so no later attempt can succeed
  // either.
  vi.spyOn(ext.apis!, 'getConfigs').mockReturnValue(new Promise(() => {}));
  await ext.setSelect('hotpress', 2);
  const start = Date.now();
  await ext.setSelect('hotpress', 1);
  // The first choice may wait for the missing answer. The second has to take less than 2000 ms, so
  // the app must not wait anew each time.
  expect(Date.now() - start).toBeLessThan(2000);
  expect(machine.configs.hotpress).toMatchObject({ select: 1 });
});

test('a material that another phone has deleted is not reported as chosen', async () => {
  const { ext, namesOf, startApp } = await connect();
  const { ext: other } = await startApp();
  // Waits until the list of the app is as long as that of the press. From then on this phone knows
  // of the deletion, and the refusal that follows rests on its own knowledge.
  const isHeard = () =>
    expect(ext.getProcessConfigs('hotpress').material).toHaveLength(namesOf('hotpress').length);
  await other.deleteMaterial('hotpress', 1);
  await vi.waitFor(isHeard);
  await expect(ext.setSelect('hotpress', 1)).rejects.toMatchObject({ code: 'COMMON_OPERATION_FAIL' });
  const { getConfigs } = ext.apis!;
  // Here the app does not know yet: the deletion happens while it asks. It has to compare the
  // answer with its order before it sends that.
  vi.spyOn(ext.apis!, 'getConfigs').mockImplementationOnce(async () => {
    await other.deleteMaterial('hotpress', 2);
    return getConfigs!() as never;
  });
  const hotter = { index: 2, id: 'hotpress-2', Temp: 200 };
  await expect(ext.setSelectAndConfig('hotpress', 2, [hotter])).rejects.toMatchObject({
    code: 'COMMON_OPERATION_FAIL',
  });
  // With slots 1 and 2 deleted, slot 3 and its copy in slot 0 are left. A change that had been
  // sent anyway would have added a material, since the simulated press stores an unknown index as
  // a new one.
  expect(namesOf('hotpress')).toHaveLength(2);
});

test('a new material can be chosen, though the report of it was lost', async () => {
  const { ext, machine } = await connect();
  ext.fontSupportDeclared = false;
  vi.spyOn(ext, 'deviceMqttMsgParsing').mockReturnValue();
  await ext.setSelectAndConfig('hotpress', 11, [cup]);
  // The cup was sent with index 11 but lies in slot 4. As the report is silenced, the app can know
  // that number only from reading the materials back.
  await ext.setSelect('hotpress', 4);
  expect(machine.configs.hotpress).toMatchObject({ select: 4 });
});

test('a material that another phone deletes while the names are read back is not shown any more', async () => {
  const { ext, namesOf, startApp } = await connect();
  const { ext: other } = await startApp();
  const { getConfigs } = ext.apis!;
  // The first question is answered normally. For the second the answer is fetched before the
  // deletion and handed over after it, so it contains a material that no longer exists.
  vi.spyOn(ext.apis!, 'getConfigs')
    .mockImplementationOnce(() => getConfigs!() as never)
    .mockImplementationOnce(async () => {
      const answer = await getConfigs!();
      await other.deleteMaterial('hotpress', 2);
      return answer as never;
    });
  await ext.setSelectAndConfig('vacuum', 11, [{ index: 11, id: 'box', name: 'Box' }]);
  const shown = ext.getProcessConfigs('hotpress').material?.map(({ name }) => name);
  // The older list must not undo the deletion, which the app has been told of while its question
  // was open.
  expect(shown).toEqual(namesOf('hotpress'));
});

test('a press has no flame alarm that could be switched on', async () => {
  const { ext } = await connect();
  await expect(ext.openFlameAlarm()).rejects.toMatchObject({ code: 'COMMON_OPERATION_FAIL' });
});

test('a press has no job that could be cancelled', async () => {
  const { ext } = await connect();
  await expect(ext.processing.cancelProcess()).rejects.toMatchObject({ code: 'METHOD_NOT_AVAILABLE' });
});

test('an alarm is shown with the name of the press and a sentence, until it is over', async () => {
  const { ext, machine, payloads } = await connect();
  // The alarm tests set this id by hand, so that the context of the app points at this instance.
  Object.assign(ext.appContext, { instanceId: ext.instanceId });
  machine.setSwitches({ overheated: true } as never);
  await vi.waitFor(() => expect(ext.deviceErrorManager.uiState.headerMsg).toBe('device.ew550.alarm.title'));
  expect(payloads('ext:device:alarm')).toMatchObject([
    { deviceName: 'EW550', title: 'device.ew550.alarm.title', code: 'P_OVERHEAT', module: 'PRESS_ALARM' },
  ]);
  // The alarm has to go away when the press reports its end, without any action of the user.
  machine.setSwitches({ overheated: false } as never);
  await vi.waitFor(() => expect(ext.deviceErrorManager.hasError).toBe(false));
});

test('a second alarm does not pass for the first, wherever the press names their codes', async () => {
  const { ext } = await connect();
  Object.assign(ext.appContext, { instanceId: ext.instanceId });
  vi.spyOn(ext.ui, 'showDeviceErrorModal').mockReturnValue(undefined as never);
  // The code may stand beside `info`, inside it, or beside an `info` that is empty. If one of
  // these were not found, two alarms could look the same and one would be dropped.
  for (const alarm of [{ code: 101 }, { info: { code: 102 } }, { code: 103, info: {} }])
    ext.deviceMqttMsgParsing({ url: '/v1/device/alarm', data: { level: 'error', ...alarm } });
  // Three entries, newest first, show that none was merged with another.
  expect(ext.deviceErrorManager.errorModalList.map(({ code }) => code)).toEqual(['103', '102', '101']);
});

test('an error of the press is shown though its alarm was lost, and otherwise only once', async () => {
  const { ext, machine, payloads } = await connect();
  onTestFinished(startFastClock());
  Object.assign(ext.appContext, { instanceId: ext.instanceId });
  vi.spyOn(ext.ui, 'showDeviceErrorModal').mockReturnValue(undefined as never);
  // Swallows one alarm. After that the original works again, because the value is returned once
  // only.
  const handleAlarm = vi.spyOn(ext, 'handleDeviceAlarm').mockReturnValueOnce();
  machine.setSwitches({ overheated: true } as object);
  await vi.waitFor(() => expect(ext.deviceErrorManager.uiState.headerMsg).toBe('device.ew550.alarm.title'));
  // The error is known from the state of the press alone, so it has the general code P_ERROR and
  // not the P_OVERHEAT of the alarm.
  expect(payloads('ext:device:alarm')).toMatchObject([{ deviceName: 'EW550', code: 'P_ERROR' }]);
  // The message about the end is swallowed as well, so the error on the page has to go by the
  // state of the press too.
  handleAlarm.mockReturnValueOnce();
  machine.setSwitches({ overheated: false } as object);
  await vi.waitFor(() => expect(ext.deviceErrorManager.hasError).toBe(false));

  machine.setSwitches({ overheated: true } as object);
  // This time the alarm arrives. The 20 s leave room for the state to add a P_ERROR of its own,
  // which must not happen: the two entries are the first error and this alarm.
  await sleep(20_000);
  expect(payloads('ext:device:alarm')).toMatchObject([{}, { code: 'P_OVERHEAT' }]);
});

test('an alarm that was ignored is shown when it comes again, though the press never reports an end', async () => {
  const { ext } = await connect();
  onTestFinished(startFastClock());
  Object.assign(ext.appContext, { instanceId: ext.instanceId });
  vi.spyOn(ext.ui, 'showDeviceErrorModal').mockReturnValue(undefined as never);
  const { deviceErrorManager: errors } = ext;
  // The state comes before the alarm, and no call here ever says that the alarm is over.
  const overheat = () => {
    ext.takeStatus({ workStatus: 'P_ERROR' });
    ext.handleDeviceAlarm({ level: 'error', type: 'OVERHEAT' });
  };
  overheat();
  errors.handleIgnoreEvent();
  // The same alarm again, with the press still in error, belongs to what the user has already
  // ignored.
  overheat();
  expect(errors.hasError).toBe(false);
  // Ten seconds of work show that the error has ended, even without a message about it. The next
  // alarm of the same kind is therefore new and has to be shown.
  ext.takeStatus({ workStatus: 'P_WORKING' });
  await sleep(10_000);
  overheat();
  expect(errors.hasError).toBe(true);
});

test('an error that was not shown before the press was lost is shown when it is back', async () => {
  const { ext, payloads } = await connect();
  onTestFinished(startFastClock());
  const alarms = () => payloads('ext:device:alarm');
  const status = { url: '/device/status', data: { info: { workStatus: 'P_ERROR' } } };
  ext.deviceMqttMsgParsing(status);
  // The link is lost right after the state was reported, before the app has told the user of the
  // error. While the press is away nothing is told, as the list after 10 s shows.
  ext.onDisconnect();
  await sleep(10_000);
  expect(alarms()).toEqual([]);
  ext.connected = true;
  // The same state as before the loss. It must not count as already told, because the user has
  // never seen it.
  ext.deviceMqttMsgParsing(status);
  await vi.waitFor(() => expect(alarms()).toMatchObject([{ code: 'P_ERROR' }]));
});

test.each([
  { minutes: 1, told: [{ code: 'P_OVERHEAT' }] },
  { minutes: 10, told: [{ code: 'P_OVERHEAT' }, { code: 'P_ERROR' }] },
])(
  'an error that a press has again after a lost link of $minutes min may be a new one',
  async ({ minutes, told }) => {
    const { ext, payloads } = await connect();
    // Runs much faster than the other tests, since one row waits for 10 min.
    onTestFinished(startFastClock(1000));
    Object.assign(ext.appContext, { instanceId: ext.instanceId });
    vi.spyOn(ext.ui, 'showDeviceErrorModal').mockReturnValue(undefined as never);
    const status = { url: '/device/status', data: { info: { workStatus: 'P_ERROR' } } };
    ext.deviceMqttMsgParsing({ url: '/device/alarm', data: { info: { code: 'P_OVERHEAT' } } });
    ext.deviceMqttMsgParsing(status);
    ext.onDisconnect();
    // 1 min is 60,000 ms and 10 min are 600,000. After the short break the error counts as the one
    // already told, and after the long one it is told again, now as P_ERROR because only the state
    // speaks of it.
    await sleep(minutes * 60_000);
    ext.connected = true;
    // The first alarm still stands on the page, though its user has read it on the native screens, which cover the page.
    ext.deviceErrorManager.takeUp();
    ext.deviceMqttMsgParsing(status);
    await sleep(10_000);
    expect(payloads('ext:device:alarm')).toMatchObject(told);
  },
);

test('names with characters that no font has are written, and the user is told', async () => {
  const { ext, namesOf, payloads } = await connect();
  // U+E000 belongs to the private use area of Unicode, to which no standard character is assigned.
  await ext.setSelectAndConfig('hotbake', 11, [{ index: 11, id: 'x', name: '\ue000' }]);
  // The missing glyph is no reason to refuse the name. It is stored unchanged, and the user gets a
  // single warning.
  expect(namesOf('hotbake')).toContain('\ue000');
  expect(payloads('ext:native:toast')).toEqual([{ text: 'device.ew550.fontTruncated', type: 'warning' }]);
});

test('a press that is loading another font keeps its materials, and accepts the next one', async () => {
  const { ext, machine, namesOf } = await connect();
  const before = namesOf('hotpress');
  // With this switch the simulated press answers an order to load a font with 409.
  machine.setSwitches({ fontBusy: true } as never);
  await expect(ext.setSelectAndConfig('hotpress', 11, [cup])).rejects.toMatchObject({
    code: 'EW_FONT_DEVICE_BUSY',
  });
  // The font comes first and the material second, so a refused font leaves the list untouched.
  expect(namesOf('hotpress')).toEqual(before);
  // The same save works as soon as the press is free, which shows that the refusal has left
  // nothing behind in the app that blocks it.
  machine.setSwitches({ fontBusy: false } as never);
  await ext.setSelectAndConfig('hotpress', 11, [cup]);
  expect(namesOf('hotpress')).toEqual([...before, '咖啡杯']);
});

// The distance is the one last told. The simulated press stores 4.2 before it reports the end of
// the measurement, so the failed one carries it too. A cancel or a loss right after the start
// comes before any measurement and leaves 0.
test.each([
  { end: 'found', result: { data: 0, distance: 4.2, reason: null } },
  { end: 'not found', result: { data: 1, distance: 4.2, reason: 'setting_done_error' } },
  { end: 'cancelled', result: { data: 1, distance: 0, reason: 'workStatus_idle' } },
  { end: 'lost', result: { data: 1, distance: 0, reason: 'workStatus_error' } },
])('a calibration ends with one result: $end', async ({ end, result }) => {
  const { ext, machine, payloads } = await connect();
  machine.setSwitches({ distanceNotFound: end === 'not found' } as never);
  await ext.startVacuumCalibration('auto');
  // The second start is refused while the first runs, and it must not add a result of its own.
  await expect(ext.startVacuumCalibration('auto')).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  if (end === 'cancelled') await ext.cancelVacuumCalibration();
  if (end === 'lost') ext.onDisconnect();
  await vi.waitFor(() => expect(payloads('ext:vacuumCalib:result')).toEqual([result]));
  // After the result, the press becomes idle and is lost once more. Either could pass for an end
  // of the calibration, but the result has been told and must not be repeated.
  ext.connected = true;
  await vi.waitFor(() => expect(ext.deviceInfo.status).toEqual({ workStatus: 'P_IDLE' }));
  ext.onDisconnect();
  expect(payloads('ext:vacuumCalib:result')).toEqual([result]);
});

type Press = Awaited<ReturnType<typeof connect>>;

test.each<[string, (press: Press) => unknown]>([
  [
    'a lost link',
    async ({ ext }) => {
      // The link is lost without a cancel reaching the press. Once it is back, the app still has
      // to end what it had begun.
      ext.connected = false;
      ext.onDisconnect();
      await ext.initDeviceInfo();
      ext.connected = true;
      await ext.runs.settle();
    },
  ],
  [
    'a new start of the app',
    async ({ ext, startApp }) => {
      ext.connected = false;
      await (await startApp()).ext.runs.settle();
    },
  ],
  ['the choice of another machine', ({ ext }) => ext.onInactivate()],
  [
    'a new start that it has refused',
    async ({ ext }) => {
      // Setting a distance brings the calibration to a point where the simulated press would
      // accept a new start. The refusal is therefore made by hand, and the app must not forget the
      // calibration that still runs.
      await ext.setVacuumCalibrationDistance(3);
      await vi.waitFor(() => expect(ext.vacuumCalibrationInfo.value?.state).toBe('SETTING_DONE'));
      vi.spyOn(ext.apis!, 'vacuumDistanceCalibration').mockRejectedValueOnce({ code: 503 });
      await expect(ext.startVacuumCalibration('manual')).rejects.toMatchObject({ code: 503 });
      ext.onInactivate();
    },
  ],
])('a calibration does not block the press after %s', async (_, leave) => {
  const press = await connect();
  // In manual mode the simulated press stops after HOMING and stays in P_TESTING until it gets
  // another order. It can become idle below only because the app cancels.
  await press.ext.startVacuumCalibration('manual');
  expect(press.machine.ways.status!()).toEqual({ workStatus: 'P_TESTING' });
  await leave(press);
  await vi.waitFor(() => expect(press.machine.ways.status!()).toEqual({ workStatus: 'P_IDLE' }));
});

test('a step that is tapped after the end of a calibration does not block the press either', async () => {
  const { ext, machine } = await connect();
  // No start comes before this. The simulated press moves on a distance alone, so the app has to
  // note that it has begun something, or it would leave the press in P_TESTING.
  await ext.setVacuumCalibrationDistance(3);
  expect(machine.ways.status!()).toEqual({ workStatus: 'P_TESTING' });
  ext.onInactivate();
  await vi.waitFor(() => expect(machine.ways.status!()).toEqual({ workStatus: 'P_IDLE' }));
});

test('a step that is tapped right after the confirmation does not keep the calibration from ending', async () => {
  const { ext, machine, payloads } = await connect();
  await ext.startVacuumCalibration('manual');
  await ext.setVacuumCalibrationDistance(3);
  await vi.waitFor(() => expect(ext.vacuumCalibrationInfo.value?.state).toBe('SETTING_DONE'));
  await ext.confirmVacuumCalibration();
  // The app itself has to refuse this step. In the simulated press, a newer order replaces the one
  // before, so the confirmation still under way would never be reported and the press would stay
  // in P_TESTING.
  await expect(ext.setVacuumCalibrationDistance(4)).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  await vi.waitFor(() => expect(machine.ways.status!()).toEqual({ workStatus: 'P_IDLE' }));
  expect(payloads('ext:vacuumCalib:result')).toEqual([{ data: 0, distance: 3, reason: null }]);
});

test('a confirmation that the press refuses fails, and the distance can still be changed', async () => {
  const { ext } = await connect();
  await ext.startVacuumCalibration('manual');
  await ext.setVacuumCalibrationDistance(3);
  await vi.waitFor(() => expect(ext.vacuumCalibrationInfo.value?.state).toBe('SETTING_DONE'));
  const refusal = { code: 428 };
  // The refusal reaches the caller unchanged, as the same object. After it the calibration must
  // not count as ending, or the next step would be refused as in the test above.
  vi.spyOn(ext.apis!, 'vacuumDistanceCalibration').mockRejectedValueOnce(refusal);
  await expect(ext.confirmVacuumCalibration()).rejects.toBe(refusal);
  await ext.setVacuumCalibrationDistance(4);
});

test('the end of a cancelled calibration is not taken for that of the next one', async () => {
  const { ext, machine } = await connect();
  await ext.setVacuumCalibrationDistance(3);
  await vi.waitFor(() => expect(ext.vacuumCalibrationInfo.value?.state).toBe('SETTING_DONE'));
  // The app does not hear that the cancelled calibration has ended. Until it does, a new start
  // could be ended by the late P_IDLE of the old one, so both ways to begin are refused.
  const hear = vi.spyOn(ext, 'deviceMqttMsgParsing').mockReturnValue();
  await ext.cancelVacuumCalibration();
  for (const again of [() => ext.startVacuumCalibration('manual'), () => ext.autoSetVacuumCalibration()])
    await expect(again()).rejects.toMatchObject({ code: 'COMMON_BUSY' });

  hear.mockRestore();
  // Gives the app the missing state by hand, and from then on a start is accepted.
  ext.takeStatus({ workStatus: 'P_IDLE' });
  await ext.startVacuumCalibration('manual');
  ext.onInactivate();
  await vi.waitFor(() => expect(machine.ways.status!()).toEqual({ workStatus: 'P_IDLE' }));
});

test('a refused step does not end the calibration of another phone', async () => {
  const { ext: other, machine, startApp } = await connect();
  const { ext } = await startApp();
  // This phone's step never reaches the press, so it has no calibration of its own to end.
  vi.spyOn(ext.apis!, 'vacuumDistanceCalibration').mockRejectedValueOnce({ code: 503 });
  await expect(ext.setVacuumCalibrationDistance(3)).rejects.toMatchObject({ code: 503 });
  await other.startVacuumCalibration('manual');
  ext.onInactivate();
  // Waits for whatever the app still does on leaving. Checking at once would miss a cancel that is
  // yet to be sent.
  await ext.runs.whenOver();
  expect(machine.ways.status!()).toEqual({ workStatus: 'P_TESTING' });
});

test.each([0, 50])('a cancel that overtakes a start of %i ms ends the calibration', async (delay) => {
  const { ext, machine } = await connect();
  const { vacuumDistanceCalibration: send } = ext.apis!;
  ext.apis!.vacuumDistanceCalibration = async (request) => {
    // Only the start is held back. The cancel is sent at once and reaches the press first, where
    // there is nothing to end yet.
    if ((request as { data: { action: string } }).data.action === 'start') await sleep(delay);
    return send!(request) as never;
  };
  const started = ext.startVacuumCalibration('manual').catch(() => undefined);
  // With 50 ms the cancel goes out after 25, in the middle of the delay. With 0 it follows the
  // start directly.
  if (delay) await sleep(delay / 2);
  await ext.cancelVacuumCalibration();
  await started;
  // The start arrives after the cancel and sets the press moving, so one cancel is not enough: the
  // app has to end the calibration again.
  await vi.waitFor(() => expect(machine.ways.status!()).toEqual({ workStatus: 'P_IDLE' }));

  // A new start must stay untouched by what was left of the cancel before.
  await ext.startVacuumCalibration('manual');
  expect(machine.ways.status!()).toEqual({ workStatus: 'P_TESTING' });
});

test('a cancel whose answer is lost is not repeated after a new start', async () => {
  onTestFinished(startFastClock());
  const { ext, machine } = await connect();
  const { vacuumDistanceCalibration: send } = ext.apis!;
  await ext.startVacuumCalibration('manual');
  // The press is told to stop, but the call never settles. The app can learn of the success only
  // from the state that the press reports.
  vi.spyOn(ext.apis!, 'vacuumDistanceCalibration').mockImplementationOnce(async (request) => {
    await send!(request);
    return new Promise<never>(() => undefined);
  });
  // Not awaited, because the answer it waits for will never come.
  void ext.cancelVacuumCalibration();
  await vi.waitFor(() => expect(ext.deviceInfo.status?.workStatus).toBe('P_IDLE'));
  await ext.startVacuumCalibration('manual');
  // Five seconds in which a repeated cancel would show. It would hit the calibration that has just
  // been started.
  await sleep(5000);
  expect(machine.ways.status!()).toEqual({ workStatus: 'P_TESTING' });
});

test.each(['P_TESTING', 'P_IDLE'])(
  'a cancelled calibration reports its result, and the next one can begin, though the report of %s was lost',
  async (lost) => {
    onTestFinished(startFastClock());
    const { ext, payloads } = await connect();
    const { takeStatus } = ext;
    // Drops one kind of state and passes on the others. With P_TESTING lost the app never sees the
    // calibration begin, and with P_IDLE lost it never sees it end.
    vi.spyOn(ext, 'takeStatus').mockImplementation((status) => {
      if (status?.workStatus !== lost) takeStatus.call(ext, status);
    });
    await ext.startVacuumCalibration('manual');
    await sleep(5000);
    await ext.cancelVacuumCalibration();
    await vi.waitFor(() => expect(payloads('ext:vacuumCalib:result')).toMatchObject([{ data: 1 }]));
    // Has to succeed in both rows. If the app went on waiting for the lost state, it would refuse
    // this start as busy.
    await ext.startVacuumCalibration('manual');
  },
);

test('a cancel that overtakes a measurement ends that, too', async () => {
  const { ext, payloads } = await connect();
  const steps = () => payloads('ext:vacuumCalib:stateChanged').length;
  await ext.startVacuumCalibration('manual');
  // In manual mode HOMING is the only step that follows a start, so the count stays at 1 unless a
  // measurement runs.
  await vi.waitFor(() => expect(steps()).toBe(1));
  const { vacuumDistanceCalibration: send } = ext.apis!;
  // Holds back the order to measure for 50 ms, so that the cancel reaches the press before it.
  vi.spyOn(ext.apis!, 'vacuumDistanceCalibration').mockImplementationOnce(async (request) => {
    await sleep(50);
    return send!(request) as never;
  });
  const measured = ext.autoSetVacuumCalibration();
  await ext.cancelVacuumCalibration();
  await measured;
  // A measurement that went on would report SETTING after 400 ms and SETTING_DONE after 800, both
  // within this second, and the count would grow.
  await sleep(1000);
  expect(steps()).toBe(1);
});

test('after a calibration was ended at the press, the app no longer moves it while it works', async () => {
  const { ext, machine } = await connect();
  await ext.startVacuumCalibration('manual');
  // Somebody uses the press itself, which ends the calibration without an order from the app.
  machine.setSwitches({ pressing: true } as object);
  await vi.waitFor(() => expect(ext.deviceInfo.status?.workStatus).toBe('P_WORKING'));
  expect(ext.isMoving).toBe(true);
  // Both are refused before anything is sent. The simulated press obeys such steps in any state,
  // so an order that got through would take it from P_WORKING to P_TESTING.
  const steps = [() => ext.autoSetVacuumCalibration(), () => ext.setVacuumCalibrationDistance(3)];
  for (const step of steps) await expect(step()).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  expect(machine.ways.status!()).toEqual({ workStatus: 'P_WORKING' });
});

test('a late confirmation does not move the press if another phone has ended the calibration', async () => {
  const { ext, machine, payloads, startApp } = await connect();
  await ext.startVacuumCalibration('manual');
  await ext.setVacuumCalibrationDistance(3);
  await vi.waitFor(() => expect(ext.vacuumCalibrationInfo.value?.state).toBe('SETTING_DONE'));
  // The other phone ends what this one has begun. The result that is awaited next shows that this
  // phone has noticed.
  await (await startApp()).ext.cancelVacuumCalibration();
  await vi.waitFor(() => expect(payloads('ext:vacuumCalib:result')).toHaveLength(1));
  // The press would not refuse: a confirmation puts the simulated one into P_TESTING whatever came
  // before. The app has to stop it.
  await expect(ext.confirmVacuumCalibration()).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  expect(machine.ways.status!()).toEqual({ workStatus: 'P_IDLE' });
});

test('the calibration of another phone ends only when the user says so', async () => {
  const { ext: other, machine, startApp } = await connect();
  await other.startVacuumCalibration('manual');
  const { ext } = await startApp();
  const ask = vi.spyOn(ext.appContext.dialog, 'warning');
  // The start is refused and a question is put to the user instead. Asking must not change
  // anything yet, hence the check of the state before the answer is given.
  await expect(ext.startVacuumCalibration('auto')).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  expect(machine.ways.status!()).toEqual({ workStatus: 'P_TESTING' });
  // Presses the agreeing button of the last dialog, and only now is the calibration of the other
  // phone ended.
  ask.mock.lastCall![0].onPositiveClick!();
  await vi.waitFor(() => expect(machine.ways.status!()).toEqual({ workStatus: 'P_IDLE' }));
});

test("the old question about the calibration of another phone does not end this phone's own", async () => {
  const { ext: other, machine, startApp } = await connect();
  await other.startVacuumCalibration('manual');
  const { ext } = await startApp();
  const ask = vi.spyOn(ext.appContext.dialog, 'warning');
  await expect(ext.startVacuumCalibration('auto')).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  // The calibration that the question was about ends by itself, while the dialog stays open.
  await other.cancelVacuumCalibration();
  await vi.waitFor(() => expect(ext.deviceInfo.status?.workStatus).toBe('P_IDLE'));
  await ext.startVacuumCalibration('manual');
  const send = vi.spyOn(ext.apis!, 'vacuumDistanceCalibration');
  // The late click refers to a calibration that is over. The press is in P_TESTING again, but now
  // for this phone, so the state alone can't decide whether to cancel.
  ask.mock.lastCall![0].onPositiveClick!();
  await sleep(50);
  expect(send).not.toHaveBeenCalled();
  expect(machine.ways.status!()).toEqual({ workStatus: 'P_TESTING' });
});

/** Connects a press for which its maker offers new firmware. */
async function connectOutdated() {
  const press = await connect();
  const { machine } = press;
  machine.setSwitches({ newFirmware: true });
  // Given as a function, so the offers are read when it is called and not at this moment.
  cloud.state.packages.add(machine.model.sn, () => machine.firmware.offers);
  const files = [{ id: 'kws-ew550-firmware', url: `${cloud.url}/packages/${machine.model.sn}/0` }];
  const offer = { shouldUpdate: true, files, latestVersion: '1.0.13' } as FirmwareCheckResult;
  return { ...press, offer };
}

test('a press fetches its firmware, and refuses a second update meanwhile', async () => {
  const { ext, offer, payloads } = await connectOutdated();
  await ext.updateFirmware(offer);
  // The first update was only ordered at this point and still runs in the background, which is why
  // another version is refused.
  await expect(ext.updateFirmware({ ...offer, latestVersion: '9' })).rejects.toMatchObject({ code: 2 });
  await vi.waitFor(() => expect(ext.deviceInfo.version).toBe('1.0.13'));
  const shares = payloads('ext:update:firmware').map((step) => (step as { progress: number }).progress);
  // Equal to its own sorted copy, so the shares may repeat but never fall.
  expect(shares).toEqual(shares.toSorted((a, b) => a - b));
  expect(shares.at(-1)).toBe(100);
  // An offer is checked before it is sent: it needs a file, and the file has to be one for a
  // press.
  await expect(ext.updateFirmware({ ...offer, files: [] })).rejects.toThrow('missing firmware url');
  const others = [{ ...offer.files[0]!, id: 'vyx-cm420-firmware' }];
  await expect(ext.updateFirmware({ ...offer, files: others })).rejects.toThrow('not for a press');
});

/** Starts an update from the app's dialog, on a clock that the test drives. */
async function startUpdate() {
  const press = await connectOutdated();
  const { ext, machine, offer } = press;
  // Dates and intervals stand still until a test moves them, while `setTimeout` stays real, so
  // that the waits of the simulated machine go on.
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] });
  onTestFinished(() => void vi.useRealTimers());
  ext.firmware.checkResult = offer;
  const { run } = ext.firmware;
  const loseLink = () => {
    ext.connected = false;
    ext.onDisconnect();
  };
  const isInstalled = () => vi.waitFor(() => expect(machine.firmware.version).toBe('1.0.13'));
  // A share above 10 serves as the sign that the press is at work on the update, not just that it
  // was ordered.
  const isBegun = () => vi.waitFor(() => expect(run.status.progress).toBeGreaterThan(10));
  return { ...press, run, loseLink, isBegun, isInstalled };
}

test('the dialog follows a press that installs its firmware', async () => {
  const { run } = await startUpdate();
  await run.start();
  expect(run.status).toMatchObject({ step: 'success' });
});

test.each([
  { shares: [10, 20, 30], end: 'success' },
  { shares: [10, 5, 10], end: 'failed' },
])('the dialog follows a press whose slow download reaches $shares %: $end', async ({ shares, end }) => {
  const { ext, run } = await startUpdate();
  // The order is accepted but never reaches the press, so the only reports of progress are those
  // made by hand below.
  vi.spyOn(ext.apis!, 'updateFirmware').mockResolvedValueOnce({} as never);
  ext.firmware.clock.sleep = () => sleep(10);
  const update = run.start();
  const report = (status: string, progressPercent: number) => {
    const info = {
      workStatus: 'P_UPGRADE',
      upgrade: { status, progressPercent, totalCount: 1, currentCount: 1 },
    };
    ext.deviceMqttMsgParsing({ url: '/device/status', data: { info } });
  };
  for (const percent of shares) {
    // The reports are 400 s apart. With 10, 20 and 30 there is progress each time, and the dialog
    // stays patient for 20 min. With 10, 5 and 10 nothing exceeds the first value during the last
    // 800 s, and the update ends as failed.
    await vi.advanceTimersByTimeAsync(400_000);
    report('running', percent);
  }
  report('success', 100);
  // It may still renew another part.
  await sleep(100);
  expect(run.status.step).toBe(end === 'success' ? 'updating' : end);
  // Only when the press is idle does the update count as finished. A dialog that has already
  // failed stays so, in spite of the late success.
  ext.deviceMqttMsgParsing({ url: '/device/status', data: { info: { workStatus: 'P_IDLE' } } });
  await update;
  expect(run.status.step).toBe(end);
});

test('the dialog refuses a press that updates, but not one that still shows its failed update', async () => {
  const { ext } = await connect();
  const isInstalling = (status: string) => {
    const info = { workStatus: 'P_UPGRADE', upgrade: { status, progressPercent: 40 } };
    ext.deviceMqttMsgParsing({ url: '/device/status', data: { info } });
    // Both reports have the state P_UPGRADE, so the answer has to come from the status of the
    // upgrade: running blocks a new update, a failed one must not.
    return ext.firmware.run.isInstalling();
  };
  expect([await isInstalling('running'), await isInstalling('fail')]).toEqual([true, false]);
});

test('the dialog gives up a press that stays away', async () => {
  const { run, loseLink, isBegun } = await startUpdate();
  const update = run.start();
  await isBegun();
  loseLink();
  // After 100 s without a link the dialog still waits, since a press may be away while it
  // restarts. After another 30 s, 130 in all, it gives up.
  await vi.advanceTimersByTimeAsync(100_000);
  expect(run.status.step).toBe('upload');
  await vi.advanceTimersByTimeAsync(30_000);
  await update;
  expect(run.status).toMatchObject({ step: 'failed', error: 'update' });
});

test.each([
  { seconds: 20, phase: 'order' },
  { seconds: 45, phase: 'download' },
  { seconds: 100, phase: 'download' },
])('a phone that sleeps for $seconds s from the $phase on is told of the new firmware', async (sleep) => {
  // The parameter `sleep` is the row of the table and hides the imported function inside this
  // test.
  const { ext, run, loseLink, isBegun, isInstalled } = await startUpdate();
  const apis = ext.apis as unknown as Record<'updateFirmware', (request: object) => Promise<unknown>>;
  const { updateFirmware } = apis;
  vi.spyOn(apis, 'updateFirmware').mockImplementationOnce(async (request) => {
    if (sleep.phase === 'download') return updateFirmware(request);
    // The link goes before the order is answered. The press gets the order and installs it, while
    // the app sees a timeout.
    loseLink();
    await updateFirmware(request);
    throw new Error('timeout');
  });
  const update = run.start();
  if (sleep.phase === 'download') {
    await isBegun();
    loseLink();
  }
  await isInstalled();
  // Moves the date without running the intervals in between, as on a phone that was asleep. The
  // app wakes up to find 20, 45 or 100 s gone at once.
  vi.setSystemTime(Date.now() + sleep.seconds * 1000);
  await vi.advanceTimersByTimeAsync(2000);
  // The time spent asleep must not count as time in which the press stayed away, so the dialog is
  // still waiting shortly after waking.
  expect(run.status.step).toBe('upload');
  // The new version is read before the link counts as restored, and it proves that the update has
  // worked.
  await ext.initDeviceInfo();
  ext.connected = true;
  ext.updateDeviceInfo({ connected: true });
  await update;
  expect(run.status.step).toBe('success');
});

test.each([
  { version: '1.0.12', status: 'fail', lost: 0 },
  { version: '1.0.13', status: 'success', lost: 0 },
  { version: '1.0.13', status: 'success', lost: 1 },
  { version: '1.0.13.00.ht0', status: 'success', lost: 0 },
])('an update without an end is shown as $status ($lost answers lost)', async ({ version, status, lost }) => {
  const { ext, machine, offer, payloads } = await connectOutdated();
  ext.firmware.clock.sleep = () => sleep(1000);
  await ext.updateFirmware(offer);
  await vi.waitFor(() => expect(payloads('ext:update:firmware').length).toBeGreaterThan(1));
  // Cuts the press off from the cloud, so it installs the firmware without anybody hearing of the
  // end.
  machine.setSwitches({ cloud: false });
  ext.connected = false;
  ext.onDisconnect();
  await vi.waitFor(() => expect(machine.firmware.version).toBe('1.0.13'));
  // Sets what the press will claim to run. The old 1.0.12 means that the update has failed, while
  // 1.0.13.00.ht0 counts as 1.0.13 with something appended.
  machine.firmware.version = version;
  // The app is faster than the first reports of the press.
  machine.setSwitches({ cloud: true });
  await ext.initDeviceInfo();
  // The question about the version fails once in this row. The app has to ask again and must not
  // take the lost answer for a failure.
  if (lost) vi.spyOn(ext.apis!, 'getAllDeviceInfo').mockRejectedValueOnce(new Error('timeout'));
  ext.connected = true;
  const last = () => payloads('ext:update:firmware').at(-1);
  // Without a report of the end, the outcome has to be derived from the version, and the last
  // message must not stay at running.
  await vi.waitFor(() => expect(last()).not.toMatchObject({ status: 'running' }));
  expect(last()).toMatchObject({ status });
});

test('an update of a press that loses its power before its first report is shown as failed', async () => {
  const { ext, machine, offer, payloads } = await connectOutdated();
  // The order is answered but never carried out, so the press comes back with its old version.
  vi.spyOn(ext.apis!, 'updateFirmware').mockResolvedValueOnce({} as never);
  await ext.updateFirmware(offer);
  machine.setSwitches({ power: false });
  ext.connected = false;
  ext.onDisconnect();
  machine.setSwitches({ power: true });
  ext.firmware.clock.sleep = () => sleep(500);
  await ext.initDeviceInfo();
  ext.connected = true;
  // Exactly one message is expected: no progress was ever reported, and the failure must not be
  // told twice.
  await vi.waitFor(() => expect(payloads('ext:update:firmware')).toMatchObject([{ status: 'fail' }]));
});

test('an update is shown as failed when the press becomes idle without reporting an end', async () => {
  const { ext, payloads } = await connect();
  ext.firmware.clock.sleep = () => sleep(100);
  const report = (info: object) => ext.deviceMqttMsgParsing({ url: '/device/status', data: { info } });
  // Both reports leave the press in P_UPGRADE, and neither status is an end. The idle state that
  // follows is the only hint that nothing more will come.
  for (const status of ['running', 'idle']) {
    report({
      workStatus: 'P_UPGRADE',
      upgrade: { status, progressPercent: 40, totalCount: 1, currentCount: 1 },
    });
  }
  report({ workStatus: 'P_IDLE' });
  await vi.waitFor(() => expect(payloads('ext:update:firmware').at(-1)).toMatchObject({ status: 'fail' }));
});

test('the end of a lost update is not taken for that of the next one', async () => {
  const { ext, machine, offer, payloads } = await connectOutdated();
  ext.firmware.clock.sleep = () => sleep(300);
  const { updateFirmware } = ext.apis as unknown as Record<string, (request: object) => Promise<unknown>>;
  // Orders are accepted without reaching the press. The original is kept, to deliver the second
  // order by hand later.
  const takesUpLate = vi.spyOn(ext.apis!, 'updateFirmware').mockResolvedValue({} as never);
  await ext.updateFirmware(offer);
  // The first update is lost together with the link, and the press comes back unchanged, which by
  // itself looks like a failure.
  ext.connected = false;
  ext.onDisconnect();
  await ext.initDeviceInfo();
  ext.connected = true;
  await ext.updateFirmware(offer);
  // Twice the 300 ms that the app now sleeps between its checks. In this time the press still has
  // the old version, and the leftover check of the first update must not declare the second one
  // failed.
  await sleep(600);
  // Only now does the press get the order, taken from the last recorded call, and it installs the
  // firmware.
  await updateFirmware!(takesUpLate.mock.lastCall![0] as object);
  await vi.waitFor(() => expect(machine.firmware.version).toBe('1.0.13'));
  const told = payloads('ext:update:firmware').map((step) => (step as { status: string }).status);
  expect(told).not.toContain('fail');
});

test('a calibration that a power loss has ended is shown as failed when the press is back', async () => {
  const { ext, payloads } = await connect();
  await ext.startVacuumCalibration('manual');
  const report = (workStatus: string) =>
    ext.deviceMqttMsgParsing({ url: '/device/status', data: { info: { workStatus } } });
  await vi.waitFor(() => expect(ext.deviceInfo.status?.workStatus).toBe('P_TESTING'));
  // Booting alone is not yet an end that is told. The result comes with P_IDLE, when the press is
  // ready again and plainly not calibrating.
  report('P_BOOT');
  expect(payloads('ext:vacuumCalib:result')).toEqual([]);
  report('P_IDLE');
  expect(payloads('ext:vacuumCalib:result')).toMatchObject([{ data: 1, reason: 'workStatus_idle' }]);
});

test('a press that is idle for a moment between two steps goes on with its calibration', async () => {
  const { machine, ext, payloads } = await connect();
  await ext.startVacuumCalibration('auto');
  await vi.waitFor(() => expect(ext.vacuumCalibrationInfo.value?.state).toBe('HOMING'));
  // These are notices only: the simulated calibration runs on underneath. The second P_IDLE is
  // there because a repeated state must not pass for a lasting one either.
  for (const workStatus of ['P_IDLE', 'P_IDLE', 'P_TESTING'])
    machine.notice('PRESS', 'STATUS', { workStatus });
  // Exactly one result, and a good one, so the short idle moment has not been reported as a
  // cancelled calibration.
  await vi.waitFor(() => expect(payloads('ext:vacuumCalib:result')).toMatchObject([{ data: 0 }]));
});

test('a calibration that is cancelled between two of its steps does not go on', async () => {
  const { machine, ext } = await connect();
  onTestFinished(startFastClock());
  await ext.startVacuumCalibration('manual');
  // By then the app no longer waits for the calibration to begin.
  await sleep(20_000);
  const order = vi.spyOn(machine.ways.calls!.new!, 'POST /device/vacuum-distance-calibration');
  // The press acknowledges the cancel without stopping, as one would that is between two steps and
  // sees nothing to end.
  order.mockReturnValueOnce({});
  ext.deviceMqttMsgParsing({ url: '/device/status', data: { info: { workStatus: 'P_IDLE' } } });
  await ext.cancelVacuumCalibration();
  await sleep(15_000);
  // The calibration shows itself again after the user has left it. The app has to send another
  // cancel, because in manual mode the simulated press would not become idle by itself.
  machine.notice('PRESS', 'STATUS', { workStatus: 'P_TESTING' });
  await vi.waitFor(() => expect(machine.ways.status!()).toEqual({ workStatus: 'P_IDLE' }));
});

test('a calibration that is begun at the press goes on, though the phone leaves the previous one only now', async () => {
  const { machine, ext, payloads } = await connect();
  onTestFinished(startFastClock());
  await ext.startVacuumCalibration('manual');
  await sleep(20_000);
  machine.notice('PRESS', 'STATUS', { workStatus: 'P_IDLE' });
  // Here the result has been told before the cancel, unlike in the test above. The old calibration
  // is closed, and the cancel has nothing left to end.
  await vi.waitFor(() => expect(payloads('ext:vacuumCalib:result')).toMatchObject([{ data: 1 }]));
  await ext.cancelVacuumCalibration();
  const order = vi.spyOn(machine.ways.calls!.new!, 'POST /device/vacuum-distance-calibration');
  // A P_TESTING after that belongs to somebody at the press. For 10 s no order may be sent, or the
  // app would stop a calibration that isn't its own.
  machine.notice('PRESS', 'STATUS', { workStatus: 'P_TESTING' });
  await sleep(10_000);
  expect(order).not.toHaveBeenCalled();
});

test('a calibration that was ended at the press is shown as failed, though the press works right after it', async () => {
  const { machine, ext, payloads } = await connect();
  await ext.startVacuumCalibration('auto');
  await vi.waitFor(() => expect(ext.vacuumCalibrationInfo.value?.state).toBe('HOMING'));
  // The idle state lasts for just a moment before the work begins. Unlike a pause between two
  // steps, it is followed by P_WORKING, so the calibration is over, and the reason still names the
  // idle state that ended it.
  for (const workStatus of ['P_IDLE', 'P_WORKING']) machine.notice('PRESS', 'STATUS', { workStatus });
  await vi.waitFor(() =>
    expect(payloads('ext:vacuumCalib:result')).toMatchObject([{ data: 1, reason: 'workStatus_idle' }]),
  );
});
