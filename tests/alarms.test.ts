/*
 * Passes reports straight to the device extensions and checks which alarm the user would see, in
 * what words, and what is pushed to the app. createMachine builds an extension on fake contexts,
 * and helpers such as toLaser return functions that take this extension, so one table entry can be
 * applied to a fresh machine or to one that already has alarms. The modal is mocked, so shown
 * reads the state of the error manager instead. The keys of faults and flames choose the models of
 * the general tests, and a new record there is tested without further code.
 */
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import type { ExtMessage } from '@/ext-framework/contract/ext-messages';
import { fakeContexts } from '@/ext-framework/core/fake-ext';
import type { DeviceExt } from '@/ext-framework/device-ext';
import { shownError } from '@/ext-framework/widgets/device-error/shown-error';
import { extUi } from '@/ext-framework/widgets/ext-ui';
import { translator } from '@/ext-framework/widgets/translate';
import { KNOWN_ALARMS } from '@/exts/CM420/alarms';
import { deviceExceptions } from '@/exts/FennowMax/device-errors';
import { alarmRows } from '@/exts/film/alarms/alarm-rows';
import { FilmDeviceStatus } from '@/exts/film/tables/device-status';
import hostTexts from '@/main/lang/kTranslator/en/language.json';

// Whatever a machine reports, the user has to see the most serious alarm that still lasts, with the machine's name.

type Report = Record<string, unknown>;
/**
 * Adds the two entries through which reports come in, so that the tests can call them without a
 * connection.
 */
type Ext = DeviceExt & {
  deviceCmdParsing(report: unknown): void;
  deviceMqttMsgParsing(report: unknown): void;
};

/**
 * The glob is lazy: each value is a function that imports one extension, so createMachine loads
 * just the model that it is asked for.
 */
const modules = import.meta.glob<{ Ext: new (contexts: object, platform: string) => Ext }>(
  '/exts/*/index.ts',
);

/**
 * Replaced by createMachine for each model. t looks texts up when it is called, and a key without
 * a text comes back unchanged, which the KEY pattern below then catches.
 */
let texts: Record<string, string>;
const t = (key: string) => texts[key] ?? key;

// Stored values read as null and the modal opens nothing, so neither a real browser store nor a
// rendered page is needed.
beforeEach(() => {
  vi.stubGlobal('localStorage', { getItem: () => null, setItem() {} });
  vi.stubGlobal('indexedDB', undefined);
  vi.stubGlobal('KWS', {});
  vi.spyOn(extUi, 'showDeviceErrorModal').mockImplementation(() => ({}) as never);
  translator.translate = t;
});
afterEach(() => {
  // Set by plain assignment in beforeEach, so restoreAllMocks would not undo it; the translator is
  // shared and has to be put back by hand.
  translator.translate = (key) => key;
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

/** A machine at work, without a real connection: the test itself passes reports to its extension. */
async function createMachine(model: string, { isCurrent = true } = {}) {
  const contexts = fakeContexts({
    appContext: {
      t,
      formatMsg: t,
      dialog: { warning() {} },
      utils: {
        // Reading gives the caller's fallback and writing does nothing, so no setting is
        // remembered between calls.
        storage: () => ({ get: (_: string, fallback: unknown) => fallback, set() {} }),
        gtmDeviceException() {},
        getVYXStorage: () => '',
        taskManager: { tempTask: {}, getTask: () => ({ id: '' }), getTaskById: () => undefined },
      },
    },
  });
  const { Ext } = await modules[`/exts/${model}/index.ts`]!();
  const ext = new Ext(contexts, 'Mobile');
  // The extension's own texts come last and win over a host text with the same key.
  texts = { ...(hostTexts as object), ...ext.lang.en };
  // Whatever API method is asked for resolves to an empty object, so no step waits for a machine.
  ext.apis = new Proxy({}, { get: () => async () => ({}) }) as never;
  ext.connected = true;
  ext.deviceInfo = { connected: true, name: 'Mine', snCode: 'S1', currentStatus: 'START_PROCESS' };
  // The id exists only once the extension has been built, so the current machine is chosen after
  // the constructor. With isCurrent false the context names another one.
  Object.assign(contexts.appContext, { instanceId: isCurrent ? ext.instanceId : 'PV210:other' });
  const pushes: Report[] = [];
  // Only alarm messages are kept, in the order in which they were sent; other messages of the
  // extension are passed over.
  ext.on('EXTENSION_MESSAGE', ({ eventType, payload }: ExtMessage) => {
    if (eventType === 'ext:device:alarm') pushes.push(payload as Report);
  });
  const errors = ext.deviceErrorManager;
  // Gives undefined while the modal is hidden, even if alarms still wait in the list.
  const shown = () => (errors.isShowDeviceErrorModal.value ? shownError(errors.uiState) : undefined);
  return { ext, errors, pushes, shown };
}

const byLan = (ext: Ext, data: unknown) => ext.deviceCmdParsing({ type: 'request', method: 'REPORT', data });
const toLaser = (level: string, module: string, type: string, info?: unknown) => (ext: Ext) =>
  byLan(ext, { level, module, type, info });
const toGavro =
  (code: unknown, level = 'ERROR', message?: string) =>
  (ext: Ext) =>
    byLan(ext, { '/v1/platform/device/alarm': [{ info: { code, message }, level }] });
const toPress = (info: unknown) => (ext: Ext) =>
  ext.deviceMqttMsgParsing({ url: '/v1/device/alarm', data: { level: 'error', info } });

const laserFaults = [
  toLaser('error', 'MOTOR_DRIVER', 'ELEMENT_ABNORMAL'),
  toLaser('error', 'MOTOR_ALL', 'ELEMENT_ABNORMAL'),
  toLaser('error', 'BOARDS', 'ELEMENT_NOT_FOUND', 'MOTION_CTRL_XY'),
  toLaser('warning', 'GYRO_SENSOR', 'MACHINE_TILTED'),
  toLaser('warning', 'BOARD_FAN', 'VALUE_WARNING'),
];
/** Warnings wait for the end of the work; an open lid matters only to heads that move below it. */
const filmFaults = Object.entries(alarmRows).flatMap(([level, rows]) =>
  Object.entries(rows).flatMap(([module, types]) =>
    Object.keys(types).map((type) => (ext: Ext) => {
      // The status is set anew before each report, because one of the tests sends the whole table
      // to a single machine and the status of the entry before would still hold.
      const isAtWork = module === 'GAP';
      ext.deviceInfo = isAtWork
        ? { curStatus: FilmDeviceStatus.P_WORK }
        : { curStatus: 'P_IDLE', currentStatus: 'IDLE' };
      toLaser(level, module, type, 1)(ext);
    }),
  ),
);

/** All that each line reports; each entry is an alarm of its own. */
const faults: Record<string, ((ext: Ext) => void)[]> = {
  SabloMax: laserFaults,
  LR330: [...laserFaults, toLaser('notice', 'MACHINE_LOCK', 'OPEN')],
  LR360: [
    ...laserFaults,
    (ext) => {
      (ext as Ext & { setTaskLightUsage(lights: string[]): void }).setTaskLightUsage(['blue']);
      toLaser('error', 'LASER_HEAD', 'ELEMENT_ABNORMAL', 'blue')(ext);
    },
  ],
  LR380: laserFaults,
  LR390: [
    ...laserFaults,
    toLaser('error', 'LASER_HEAD', 'ELEMENT_ABNORMAL'),
    toLaser('error', 'LASER_HEAD', 'TMP_HIGH'),
  ],
  LR310: [toLaser('warnning', 'GYRO_SENSOR', 'MACHINE_TILTED')],
  FennowMax: Object.keys(deviceExceptions).map((key) => {
    // Splits a key at its dots: 'A.B.C.D' gives module A, type B and info 'C.D', so dots within
    // the info survive. A key of two parts leaves the info empty.
    const [module = '', type = '', ...info] = key.split('.');
    return toLaser('error', module, type, info.join('.'));
  }),
  CM420: [
    ...KNOWN_ALARMS.map((code) => toGavro(code)),
    toGavro(5002, 'ERROR', '45'),
    toGavro(7000, 'ERROR', 'x'),
  ],
  PV230: filmFaults,
  PV220: [1002, 5035, 5106, 5124, 5011, 9999].map((code) => toGavro(code)),
  EW550: [toPress({ code: 'P_OVERHEAT' })],
};

test('an alarm of a UV printer that the app does not know is shown with more than its number', async () => {
  const { ext, shown } = await createMachine('PV220');
  toGavro(9999)(ext);
  // The dot of the pattern does not cross a line break, so the general sentence and the number
  // have to stand on the same line.
  expect(shown()?.content).toMatch(/^The printer reports an error\..*9999/);
});

test('a UV printer shows what is wrong with its purifier, whatever becomes of its own alarms', async () => {
  const { ext, shown } = await createMachine('PV220');
  // The purifier's error comes in by another way than the printer's alarms. The empty list below
  // ends 5035 and must leave this one alone.
  ext.onReceiveError(ext.getExceptionsByKey('M9039 S1')!);
  toGavro(5035)(ext);
  byLan(ext, { '/v1/platform/device/alarm': [] });
  expect(shown()?.content).toContain('purifier door');
});

/**
 * Matches a line that is nothing but words joined by dots or underscores, such as
 * 'error.fire_title', which is a key left untranslated. A sentence has spaces and a single word
 * has no joint, so neither matches.
 */
const KEY = /^[a-z0-9]+([._][a-z0-9]+)+$/i;

describe.each(Object.keys(faults))('%s', (model) => {
  test('each fault is shown as a sentence, even when another one waits for an answer', async () => {
    for (const report of faults[model]!) {
      // A new machine for each fault, so that an earlier alarm can't cover the one under test or
      // add to its pushes.
      const { ext, errors, pushes, shown } = await createMachine(model);
      report(ext);
      const { title, content } = shown()!;
      for (const line of `${title}\n${content}`.split('\n')) {
        // An empty title or a blank line in the content fails here, with both texts in the
        // message.
        expect(line, `${title}: ${content}`).not.toBe('');
        expect(line).not.toMatch(KEY);
      }
      // Matching against an array also fixes its length, so a fault that is pushed twice fails.
      expect(pushes).toMatchObject([{ deviceName: 'Mine', title: expect.any(String) }]);
      const [{ title: told, message, useNativeI18n }] = pushes as [Report];
      // With useNativeI18n set the check is skipped, so such a push may carry keys in place of
      // sentences.
      if (!useNativeI18n) for (const line of [told, message]) expect(line).not.toMatch(KEY);
      errors.handleConfirmEvent();
      expect(shown()).toBeUndefined();
    }

    const { ext, errors } = await createMachine(model);
    for (const report of faults[model]!) report(ext);
    // Holds one string for each distinct code and text. A list longer than the set would contain
    // the same alarm twice.
    const told = new Set(errors.errorModalList.map(({ title, msg, code }) => `${code} ${title ?? msg}`));
    expect(errors.errorModalList).toHaveLength(told.size);
  });

  test('a fault of a machine that is not the current one is shown when the user comes back to it', async () => {
    const { ext, shown } = await createMachine(model, { isCurrent: false });
    faults[model]![0]!(ext);
    expect(shown()).toBeUndefined();
    // The context still names the other machine, so it has to be changed before onActive for the
    // extension to find itself the current one.
    Object.assign(ext.appContext, { instanceId: ext.instanceId });
    await ext.onActive();
    expect(shown()).toBeDefined();
  });
});

test('a warning that something runs low does not cover a failure', async () => {
  const { ext, errors, shown } = await createMachine('PV230');
  ext.deviceInfo = { curStatus: 'P_IDLE', currentStatus: 'IDLE' };
  toLaser('fatal', 'HEATER', 'HEATING_ABNORMAL')(ext);
  const { title } = shown()!;
  // Two warnings join the failure, which makes three entries, while the title on the screen has to
  // stay that of the failure.
  for (const module of ['INK_BOTTLE', 'POWDER']) toLaser('warnning', module, 'VALUE_LOW', 1)(ext);
  expect([errors.errorModalList.length, shown()!.title]).toEqual([3, title]);
});

test.each([true, false])(
  "each spray of a Gavro's extinguisher is shown, after a flame if there is one, with the machine as the current one: %s",
  async (isCurrent) => {
    const { ext, errors, shown } = await createMachine('CM420', { isCurrent });
    const spray = () => byLan(ext, { '/v1/project/accessory/firebox-spray': {} });
    // Two rounds, because ignoring the first spray must not silence the second. Both have to show
    // even on a machine that is not the current one, where an ordinary fault stays hidden.
    for (const _ of ['once', 'again']) {
      spray();
      expect(shown()?.title).toMatch('extinguisher');
      errors.handleIgnoreEvent();
    }
    toGavro(1001, 'FATAL')(ext);
    spray();
    // The spray came after the flame and waits behind it; confirming the flame brings it up.
    expect(shown()!.title).toBe('Fire in the machine');
    errors.handleConfirmEvent();
    expect(shown()!.title).toMatch('extinguisher');
  },
);

const notice = (module: string, type: string, info?: unknown) => toLaser('notice', module, type, info);

// Each row gives a model, what begins the fault and what ends it. The end may be a notice, an
// empty list of alarms, a report with isRaised false or a change of the device info.
test.each<[string, (ext: Ext) => void, (ext: Ext) => void]>([
  ['LR330', toLaser('notice', 'MACHINE_LOCK', 'OPEN'), notice('MACHINE_LOCK', 'CLOSE')],
  ['LR360', faults.LR360!.at(-1)!, notice('LASER_HEAD', 'ELEMENT_RECOVER', 'blue')],
  ['LR390', toLaser('error', 'LASER_HEAD', 'ELEMENT_ABNORMAL'), notice('LASER_HEAD', 'ELEMENT_RECOVER')],
  ['FennowMax', toLaser('error', 'DRAWER', 'OPEN', 'not work'), notice('DRAWER', 'CLOSE')],
  ['FennowMax', notice('MACHINE_LOCK', 'OPEN'), notice('MACHINE_LOCK', 'CLOSE')],
  ['PV220', toGavro(5035), (ext) => byLan(ext, { '/v1/platform/device/alarm': [] })],
  ['EW550', toPress({ code: 'P_OVERHEAT' }), toPress({ code: 'P_OVERHEAT', isRaised: false })],
  [
    'PV230',
    (ext) => {
      // The gap counts as open through the busy state, which is set before the report; the end of
      // this row changes the same field and sends no report at all.
      ext.updateDeviceInfo({
        curStatus: FilmDeviceStatus.P_WORK,
        deviceBusyState: { busyDescription: 'BUSY_GAP_OPEN' },
      } as object);
      toLaser('error', 'GAP', 'OPEN', 1)(ext);
    },
    (ext) => ext.updateDeviceInfo({ deviceBusyState: { busyDescription: 'BUSY_PRINT' } } as object),
  ],
])('a fault of a %s that is over disappears, and is shown again when it is back', async (...row) => {
  const [model, begin, end] = row;
  // Only Date is faked, so timers and the awaits in createMachine go on in real time.
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const { ext, errors, shown } = await createMachine(model);
  for (const _ of ['once', 'again']) {
    begin(ext);
    expect(shown()).toBeDefined();
    end(ext);
    expect(shown()).toBeUndefined();
    // The second begin of a round is ignored by the user and then ends. The next round starts 10
    // seconds later and has to show the fault again, so its end must also lift the ignoring.
    begin(ext);
    errors.handleIgnoreEvent();
    end(ext);
    vi.setSystemTime(Date.now() + 10_000);
  }
});

test.each([
  ['PV230', toLaser('error', 'HEATER', 'FILM_JAMMED')],
  ['PV230', toLaser('warnning', 'POWDER', 'VALUE_LOW')],
  ['LR310', faults.LR310![0]!],
  ['CM420', toGavro(5008)],
  ['FennowMax', toLaser('error', 'GYRO_SENSOR', 'MACHINE_TILTED')],
])('an alarm of a %s that was ignored in the morning is shown in the afternoon', async (model, begin) => {
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const { ext, errors, shown } = await createMachine(model);
  ext.deviceInfo = { curStatus: 'P_IDLE', currentStatus: 'IDLE' };
  begin(ext);
  errors.handleIgnoreEvent();
  // Repeated at once, the ignored alarm stays hidden; after four hours, 14,400,000 ms on the faked
  // clock, the same report has to show it.
  begin(ext);
  expect(shown()).toBeUndefined();
  vi.setSystemTime(Date.now() + 4 * 3_600_000);
  begin(ext);
  expect(shown()).toBeDefined();
});

test.each<[string, (ext: Ext) => void, (ext: Ext) => void]>([
  ['LR330', faults.LR330!.at(-1)!, (ext) => ext.updateDeviceInfo({ UsbKeyLockStatus: true } as object)],
  [
    'FennowMax',
    notice('MACHINE_LOCK', 'OPEN'),
    (ext) => ext.updateDeviceInfo({ usbKeyIsLock: true } as object),
  ],
  ['PV220', toGavro(5035), (ext) => byLan(ext, { '/v1/platform/device/alarm': [] })],
])('so does a fault of a %s that has ended while its link was lost', async (model, begin, learn) => {
  const { ext, shown } = await createMachine(model);
  begin(ext);
  expect(shown()).toBeDefined();
  ext.onDisconnect();
  // Not awaited yet, so that the news from learn arrives while the extension is still
  // reconnecting, as it would from a machine that reports its state at that time.
  const connected = ext.onConnected();
  learn(ext);
  await connected;
  expect(shown()).toBeUndefined();
});

test('each opening of the lid during work is shown once, even if its closing was not reported', async () => {
  const { ext } = await createMachine('FennowMax');
  // The spy lets the calls through. This opening is told by a toast and not by the modal, so
  // messages are counted here.
  const told = vi.spyOn(ext, 'emitExtMsg');
  const toasts = () => told.mock.calls.filter(([type]) => type === 'ext:native:toast');
  const open = notice('GAP', 'OPEN', 'not work');
  open(ext);
  open(ext);
  expect(toasts()).toHaveLength(1);
  // No closing is ever reported; the lost link alone has to make the extension forget the first
  // opening, which brings the toasts from one to two.
  ext.onDisconnect();
  await ext.onConnected();
  open(ext);
  expect(toasts()).toHaveLength(2);
});

const fire = (level: string, info?: unknown) => toLaser(level, 'FIRE_RECOGNITION', 'FIND_EXCEPTION', info);

/** From the least to the most serious. */
const flames: Record<string, ((ext: Ext) => void)[]> = {
  SabloMax: [fire('warning', {}), fire('fatal', { level: 2 })],
  LR360: [fire('warning', {}), fire('fatal', { level: 2 })],
  LR310: [fire('warnning'), fire('fatal')],
  FennowMax: [fire('error', '1'), fire('fatal', '2')],
  CM420: [toGavro(1001, 'WARNING'), toGavro(1001, 'ERROR'), toGavro(1001, 'FATAL')],
};

describe.each(Object.keys(flames))('a flame of a %s', (model) => {
  const levels = flames[model]!;

  test.each([true, false])(
    'shows its most serious level at once, with the machine as the current one: %s',
    async (isCurrent) => {
      const { ext, errors, pushes, shown } = await createMachine(model, { isCurrent });
      // A more serious level replaces the entry in the list but is pushed anew: the three levels
      // of CM420 give 1, 2 and 3 pushes with one entry throughout.
      for (const [at, report] of levels.entries()) {
        report(ext);
        expect(errors.errorModalList).toHaveLength(1);
        expect(pushes).toHaveLength(at + 1);
      }
      const { title } = shown()!;
      expect(pushes.at(-1)).toMatchObject({ deviceName: 'Mine', code: errors.firstDeviceError!.code });
      // After the highest level a lesser flame and an ordinary fault come in, and neither may take
      // the screen from it.
      levels[0]!(ext);
      faults[model]![0]!(ext);
      expect(shown()!.title).toBe(title);
      errors.confirmFlame();
      expect(errors.hasFlame).toBe(false);
    },
  );

  // The others only ask whether it was one.
  const answers =
    model === 'CM420'
      ? (['handleConfirmEvent', 'handleIgnoreEvent'] as const)
      : (['handleConfirmEvent'] as const);
  test.each(answers)('comes back after %s', async (answer) => {
    const { ext, errors, shown } = await createMachine(model);
    // The levels run twice, six reports for CM420. Each is answered before the next, so an answer
    // hides the present flame but must not mute a later one, unlike an ignored ordinary alarm.
    for (const report of [...levels, ...levels]) {
      report(ext);
      expect(shown()).toBeDefined();
      errors[answer]();
      expect(shown()).toBeUndefined();
    }
  });
});
