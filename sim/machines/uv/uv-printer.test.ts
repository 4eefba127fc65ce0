/*
 * Plays the daily life of the printer through the extension: start-up, refusals, sleep, alarms,
 * lost links and firmware updates. A test turns a switch of the machine or lets it send a report,
 * and then waits until the extension's state has followed. The file runs in real time, so delays
 * are kept short. Each test has its own extension, but the machine is shared; closing restores its
 * switches, whereas a change to machine.times outlasts the test.
 */
import { expect, test, vi } from 'vitest';
import { wakeDeviceIfSleeping } from '@/exts/PV220/checks/sleeping';
import { offerUpdate } from '../offer-update';
import { startTestPrinter } from './test-printer';

const { machine, turn, connect: connectPrinter } = await startTestPrinter({ job: 1000, isFast: false });

async function connect() {
  const printer = await connectPrinter();
  // The plate may arrive before the mode, so this waits until the extension knows that the printer
  // is idle. A test whose printer is busy from the start uses connectPrinter instead.
  await vi.waitFor(() => expect(printer.ext.deviceInfo.currentDeviceMode).toBe('Idle'));
  // connectPrinter has already mocked emitExtMsg, so `told` also holds the messages sent while
  // joining.
  return { ...printer, told: vi.mocked(printer.ext.emitExtMsg) };
}

test('it reports what it is, its supplies and its attachments', async () => {
  const { ext, told } = await connect();
  expect(ext.instanceId).toBe('PV220:PV220SIM0022');
  await vi.waitFor(() =>
    expect(ext.deviceInfo).toMatchObject({
      version: machine.firmware.version,
      sku: 2,
      pallet: 1,
      temp: 24,
      zValueOffset: 6,
      static: { gratingExists: true },
      waste: { exist: true },
      printerHeadParam: [{ ink_road: 1 }, { ink_road: 2 }],
    }),
  );
  // The colours have to come out in the order of the first ink set in supplies.ts.
  expect(ext.deviceInfo.inkRoad1?.map(({ color }) => color).join('')).toBe('CMYKVW');
  const identity = expect.objectContaining({ snCode: 'PV220SIM0022', ip: machine.address });
  expect(told).toHaveBeenCalledWith('ext:device:wifiIdentity', identity);

  // Without a filter the run time of the air purifier is shown as -1, not as 0.
  turn({ laminator: true, filter: false, plate: 3 });
  await vi.waitFor(() =>
    expect(ext.deviceInfo).toMatchObject({
      pallet: 3,
      airPurifierRunTime: -1,
      extPluginData: [{ contentId: 'Orvel-laminator-firmware' }],
    }),
  );
});

test('the late answer of the cloud does not undo which attachments were connected since', async () => {
  const { ext } = await connect();
  ext.connector = { ...ext.connector!, isMqttConnected: true };
  vi.spyOn(ext.apis!, 'getAllDeviceInfo').mockImplementationOnce(async () => {
    // The answer is copied before the rotary is plugged in and handed over only once the extension
    // has heard of it. It is thus outdated on arrival and must not remove the attachment.
    const attribute = structuredClone(machine.ways.lastReports!());
    turn({ rotary: true });
    await vi.waitFor(() => expect(ext.deviceInfo.extPluginData).toHaveLength(1));
    return ext.takeAllDeviceInfo({ attribute }) as never;
  });
  await ext.initDeviceInfo();
  expect(ext.deviceInfo.extPluginData).toHaveLength(1);
});

test.each([
  ['an empty answer', false],
  ['a cloud that has heard nothing of it', true],
])('after %s a printer is still recognised by its heads', async (_, isMqttConnected) => {
  const { ext } = await connect();
  const answer = vi.spyOn(machine.ways.calls!.new!, 'GET /platform/device/machine-info');
  // The first case empties the printer's own answer once. In the second that call works as usual,
  // and it is the cloud's answer that is empty.
  if (!isMqttConnected) answer.mockReturnValueOnce({});
  vi.spyOn(ext.apis!, 'getAllDeviceInfo').mockImplementation(async () => ext.takeAllDeviceInfo({}) as never);
  ext.connector = { ...ext.connector!, isMqttConnected };
  // Forgets the sku that was found while connecting, so that the 2 expected below has to be worked
  // out anew.
  ext.updateDeviceInfo({ sku: undefined });
  await ext.initDeviceInfo();
  expect(ext.deviceInfo.sku).toBe(2);
});

test('after a lost link a laminator is not shown with its former temperature', async () => {
  const { ext, pullCable, join } = await connect();
  turn({ laminator: true });
  await vi.waitFor(() => expect(ext.deviceInfo.extPluginData).toHaveLength(1));
  machine.notice('/v1/project/laminator/thermal-report', '', { info: { code: 2 } });
  const hot = [{ info: { thermalStatus: 2 } }];
  await vi.waitFor(() => expect(ext.deviceInfo.extPluginData).toMatchObject(hot));
  pullCable();
  await join();
  // The laminator is still connected and is listed again after the rejoin, but the thermal status
  // 2 from before the loss must be gone.
  expect(ext.deviceInfo.extPluginData).toHaveLength(1);
  expect(ext.deviceInfo.extPluginData).not.toMatchObject(hot);
});

test('each state refuses what it must, and a lost printer everything', async () => {
  const { ext } = await connect();
  expect(ext.isDeviceAvailable({ action: 'scan' })).toBe(true);
  turn({ otherPhonePrints: true });
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
  // A running print does not block the action `print`, whereas cleaning is blocked for as long as
  // it lasts.
  expect(ext.resolveActionBlockReason('print')).toBeNull();
  // The printer may report a moment's rest between two steps.
  for (const mode of ['Idle', 'WorkPlay']) {
    machine.notice('/v1/platform/device/state', '', { mode });
    await vi.waitFor(() => expect(ext.deviceInfo.currentDeviceMode).toBe(mode));
    // A report of Idle in the middle of a print changes the mode but does not free the printer.
    expect(ext.resolveActionBlockReason('clean')).toBe('device.pv220.processing');
  }
  await expect(ext.startFirmwareUpdate()).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  await expect(ext.resetFactory()).rejects.toMatchObject({ code: 'COMMON_BUSY' });

  ext.inMeasureSession = true;
  // The open measuring session lets the scan through although the printer is processing. The lost
  // link below outweighs the session.
  expect(ext.isDeviceAvailable({ action: 'scan' })).toBe(true);
  ext.onDisconnect();
  expect(ext.isDeviceAvailable({ action: 'scan' })).toBe(false);
  // A busy printer makes the call reject, as above. A lost one lets it resolve and puts the
  // failure into fmUpdateStatus.
  await ext.startFirmwareUpdate();
  expect(ext.deviceInfo.fmUpdateStatus).toMatchObject({ step: 'failed', error: 'deviceNotConnected' });
});

test('a slow printer that prints is never shown as idle to a phone that connects, nor reset', async () => {
  // The print begins before the phone connects, and connectPrinter turns no further switches, so
  // both settings hold during the whole joining.
  turn({ otherPhonePrints: true });
  // Slow answers stretch the time in which the extension does not yet know the state, when it
  // could most easily show Idle by mistake.
  machine.setSwitches({ answerDelay: 100 });
  const { ext } = await connectPrinter();
  expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS');
  await expect(ext.resetFactory()).rejects.toMatchObject({ code: 'COMMON_BUSY' });
});

test('a sleeping printer is woken; one that does not react is reported as asleep', async () => {
  const { ext } = await connect();
  const sleep = async () => {
    turn({ asleep: true });
    await vi.waitFor(() => expect(ext.deviceInfo.currentDeviceMode).toBe('Sleep'));
  };
  await sleep();
  // Null means that nothing stands in the way; otherwise the key of a message is returned.
  expect(await wakeDeviceIfSleeping(ext)).toBeNull();
  expect(ext.deviceInfo.currentDeviceMode).toBe('Idle');
  await sleep();
  turn({ refuses: true });
  // The short limit keeps the wait for a printer that won't wake to 200 ms of real time.
  expect(await wakeDeviceIfSleeping(ext, { timeoutMs: 200 })).toBe('device.pv220.head_sleeping_wake');
});

test('an alarm reaches the native screens in their texts, and the page in its own', async () => {
  vi.stubGlobal('KWS', {});
  const { ext, told } = await connect();
  vi.spyOn(ext.ui, 'showDeviceErrorModal').mockReturnValue(undefined);
  turn({ alarm: 5106 });
  const title = 'device_pv220_ink_insufficient_title';
  const alarm = expect.objectContaining({ title, code: '5106', level: 'error', useNativeI18n: true });
  await vi.waitFor(() => expect(told).toHaveBeenCalledWith('ext:device:alarm', alarm));
  // The same alarm has two texts: the message above carries a key for the native screens, while
  // the page's header keeps its own.
  expect(ext.deviceErrorManager.uiState.headerMsg).toBe('device.pv220.5106');
});

test('a user who resets the axes can stop them while they move', async () => {
  const { ext } = await connect();
  vi.spyOn(ext.ui, 'showDeviceErrorModal').mockReturnValue(undefined);
  const asked = vi.spyOn(ext.appContext.dialog, 'warning');
  const fail = vi.spyOn(ext, 'showMessage').mockReturnValue(undefined as never);
  // The axes would move for a minute, far longer than the test waits, so the idle phase at the end
  // can only come from a stop.
  machine.times.headMove = 60_000;
  turn({ alarm: 5005 });
  await vi.waitFor(() => expect(ext.deviceErrorManager.firstDeviceError?.code).toBe('5005'));
  ext.deviceErrorManager.handleConfirmEvent();
  await vi.waitFor(() => expect(machine.ways.phase!()).toBe('motion'));
  // The printer doesn't get the first stop, which is noticed only after a while.
  let giveUp = (_: { success: boolean }) => {};
  const unheard = new Promise<{ success: boolean }>((resolve) => {
    giveUp = resolve;
  });
  // Only the first stop is caught and stays open until giveUp is called. The second goes through
  // to the printer.
  vi.spyOn(ext.deviceControl, 'stopMotion').mockReturnValueOnce(unheard);
  asked.mock.calls[0]![0].onPositiveClick!();
  // The dialog has to come back while the first stop is still unanswered, or the user could not
  // try again in time.
  await vi.waitFor(() => expect(asked).toHaveBeenCalledTimes(2));
  giveUp({ success: false });
  asked.mock.calls[1]![0].onPositiveClick!();
  await vi.waitFor(() => expect(machine.ways.phase!()).toBe('idle'));
  // Exactly one message: for the stop that got lost, not for the one that worked.
  expect(fail.mock.calls).toMatchObject([[{ key: 'device.pv220.motion_not_stopped' }]]);
  // Closing restores only the switches, so the long move has to be undone here for the tests that
  // follow.
  machine.times.headMove = undefined;
  turn({ alarm: 0 });
});

test('confirming that an axis has lost its position resets it, or shows why not', async () => {
  const { ext } = await connect();
  vi.spyOn(ext.ui, 'showDeviceErrorModal').mockReturnValue(undefined);
  // The reset is only counted, and the axes of the machine don't move.
  const home = vi.spyOn(ext.deviceControl, 'homeAllAxes').mockResolvedValue({ success: true });
  const fail = vi.spyOn(ext.message, 'error').mockReturnValue(undefined as never);
  const { deviceErrorManager: alarms } = ext;
  const answerAlarm = async (answer: () => void) => {
    turn({ alarm: 5031 });
    await vi.waitFor(() => expect(alarms.firstDeviceError?.code).toBe('5031'));
    answer();
    // Clears the alarm, so that the next call raises it afresh and not as one that is already
    // known.
    turn({ alarm: 0 });
  };
  const confirmAlarm = () => answerAlarm(() => alarms.handleConfirmEvent());
  await answerAlarm(() => {
    // Another user may have a hand in the printer.
    expect(alarms.uiState.isShowIgnore).toBe(true);
    alarms.handleIgnoreEvent();
  });
  // Ignoring the alarm must not move anything.
  expect(home).not.toHaveBeenCalled();
  await confirmAlarm();
  await vi.waitFor(() => expect(home).toHaveBeenCalledOnce());
  expect(fail).not.toHaveBeenCalled();
  turn({ lidOpen: true });
  await confirmAlarm();
  await vi.waitFor(() => expect(fail).toHaveBeenCalledOnce());
  // Still the one call from before: with the lid open, confirming shows an error and sends no
  // second reset.
  expect(home).toHaveBeenCalledOnce();
});

test('an alarm that came while another machine was the current one is shown when the user comes back', async () => {
  const { ext } = await connect();
  vi.spyOn(ext.ui, 'showDeviceErrorModal').mockReturnValue(undefined);
  // Makes the app believe that another machine is the current one, while this printer stays
  // connected and goes on reporting.
  const current = vi.spyOn(ext.appContext, 'instanceId', 'get').mockReturnValue('LR380:other');
  turn({ alarm: 5035 });
  // Reports arrive in order, so after this one the alarm has arrived, too.
  turn({ plate: 2 });
  await vi.waitFor(() => expect(ext.deviceInfo.pallet).toBe(2));
  // The alarm has arrived but is not kept for display, so onActive has to bring it back after the
  // switch.
  expect(ext.deviceErrorManager.hasError).toBe(false);
  current.mockRestore();
  await ext.onActive();
  await vi.waitFor(() => expect(ext.deviceErrorManager.firstDeviceError?.code).toBe('5035'));
});

test('an alarm that came while the link was lost is shown, even when the first questions for it get lost', async () => {
  let lost = 0;
  const { ext, pullCable, join } = await connectPrinter({}, new Map(), async ({ name }, _, send) => {
    // The counter drops as many questions as it is set to: from 2, the calls see 2 and 1 and fail,
    // and the third sees 0 and passes. Before it is set, nothing is lost.
    if (name === 'syncDeviceState' && lost-- > 0) throw new Error('lost');
    return send();
  });
  vi.spyOn(ext.ui, 'showDeviceErrorModal').mockReturnValue(undefined);
  pullCable();
  turn({ alarm: 5031 });
  // Set right before the rejoin, so that no question of the first link can use up the losses.
  lost = 2;
  await join();
  // The limit of 5000 ms leaves room for the extension to ask again after two failures.
  await vi.waitFor(() => expect(ext.deviceErrorManager.firstDeviceError?.code).toBe('5031'), 5000);
});

test('it is not updated while it cleans its heads', async () => {
  const { ext } = await connect();
  offerUpdate(ext, '40.101.099.00.ht0');
  const files = await ext.firmware.download({ onProgress() {} });
  // The cleaning begins during the download, after the update was allowed to start. The state
  // therefore has to be looked at again before the upload.
  vi.spyOn(ext.firmware, 'download').mockImplementation(async () => {
    ext.deviceInfo.currentDeviceMode = 'Clean';
    return files;
  });
  const upload = vi.spyOn(ext.firmware, 'uploadMainFirmware');
  await ext.startFirmwareUpdate();
  await vi.waitFor(() =>
    expect(ext.deviceInfo.fmUpdateStatus).toMatchObject({ step: 'failed', error: 'update' }),
  );
  expect(upload).not.toHaveBeenCalled();
});

test.each(['Clean', 'Scan'])(
  'a %s that begins while firmware is sent ends before that is installed',
  async (work) => {
    const { ext } = await connect();
    offerUpdate(ext, '40.101.099.00.ht0');
    // Keeps the real call before it is mocked, so that the package is still sent to the machine.
    const { updateFirmware: send } = ext.apis!;
    const turnTo = (currentDeviceMode: string) => void Object.assign(ext.deviceInfo, { currentDeviceMode });
    vi.spyOn(ext.apis!, 'updateFirmware').mockImplementation(async (request) => {
      await send!(request);
      turnTo(work);
      // The work ends 50 ms after the package has been sent, so an installation ordered at once
      // would meet the busy mode.
      setTimeout(turnTo, 50, 'Idle');
      return {} as never;
    });
    const modes: unknown[] = [];
    vi.spyOn(ext.apis!, 'notifyFirmwareUpgrade').mockImplementation(() => {
      // Notes the mode at the moment of the order to install. The single `Idle` expected below
      // shows that the extension has waited and ordered once.
      modes.push(ext.deviceInfo.currentDeviceMode);
      // The refusal ends the update here, so the shared machine does not install anything.
      return Promise.reject({ code: 7 });
    });
    await ext.startFirmwareUpdate();
    await vi.waitFor(() => expect(ext.deviceInfo.fmUpdateStatus?.step).toBe('failed'));
    expect(modes).toEqual(['Idle']);
  },
);

test('it installs new firmware by itself, and only its own report counts', async () => {
  const { ext, join, pullCable } = await connect();
  const version = '40.101.004.00.ht0';
  offerUpdate(ext, version);
  // Shortens the pauses of the update to 20 ms, whatever length it asks for.
  ext.firmware.clock = { sleep: () => new Promise((resolve) => setTimeout(resolve, 20)) };
  // The burning is over quickly, but the restart takes a minute, so the power stays off until the
  // test turns it on and joins again.
  Object.assign(machine.firmware.times, { burn: 200, restart: 60_000 });

  await ext.startFirmwareUpdate();
  await vi.waitFor(() => expect(ext.deviceInfo.currentDeviceMode).toBe('Upgrade'));
  // While the printer installs, the step is still `upload`. It becomes `success` only after the
  // rejoin, when the new version is reported.
  expect(ext.deviceInfo.fmUpdateStatus?.step).toBe('upload');
  await expect(ext.startFirmwareUpdate()).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  await vi.waitFor(() => expect(machine.switches.power).toBe(false));
  pullCable();
  turn({ power: true });
  await join();
  await vi.waitFor(() => expect(ext.deviceInfo.fmUpdateStatus?.step).toBe('success'));
  expect(ext.deviceInfo.version).toBe(version);
});

test('an attachment that is removed during its update does not count as updated', async () => {
  const { ext } = await connect();
  turn({ laminator: true });
  const id = 'Orvel-laminator-firmware';
  const { firmware: version } = machine.model;
  offerUpdate(ext, version);
  const { checkResult } = ext.firmware;
  Object.assign(checkResult!, { versionMap: { [id]: version } });
  // Relabels the offered file as the laminator's, so the check compares the version of the
  // attachment and not that of the printer.
  Object.assign(checkResult!.files![0]!, { id });
  expect(await ext.firmware.checkFirmwareVersion()).toBe(true);
  turn({ laminator: false });
  // Without the laminator there is no version to compare, so the check has to fail rather than
  // answer true or false.
  await expect(ext.firmware.checkFirmwareVersion()).rejects.toThrow('not ready');
});

test('an attachment gets its package once the printer has installed the one before', async () => {
  const { ext } = await connect();
  offerUpdate(ext, machine.firmware.version);
  const [file] = await ext.firmware.download({ onProgress() {} });
  // The refusal with code 7 serves as a mark: seeing it at the end proves that the package was
  // sent at last.
  const send = vi.spyOn(ext.apis!, 'updateFirmware').mockRejectedValue({ code: 7 });
  // Stands for a printer that is still installing the package before this one.
  ext.updateDeviceInfo({ currentDeviceMode: 'Upgrade' });
  const attachment = { ...file!, id: 'Orvel-rotating-firmware' };
  const sent = ext.firmware.uploadAccessoryFirmware(attachment, 10, 20, () => {});
  // Leaves the upload 50 ms in which it could wrongly begin before the printer is idle.
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(send).not.toHaveBeenCalled();
  ext.updateDeviceInfo({ currentDeviceMode: 'Idle' });
  await expect(sent).rejects.toMatchObject({ code: 7 });
});
