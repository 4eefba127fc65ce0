/*
 * Tests the live extension of a device from its construction to its connection, its command
 * waiters and its messages. Most cases build an extension with createFakeExt, connect it to a fake
 * link whose answers the test chooses, and then read deviceInfo or the getters derived from it.
 * Several tests hold an answer back and let a disconnection, a report or a newer question come
 * first, so the order of their lines is what they test. Mocks and spies belong to single tests,
 * but localStorage is stubbed for all of them.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { DeviceLink } from '../../contract/ext';
import type { KeepAliveMessageData } from '../../contract/ext-events';
import { createFakeExt, fakeDefinition, fakeLink } from '../fake-ext';
import { askTogether } from '../reports/ask-together';
import { ExtReactiveStore } from '../state/ext-reactive-store';
import type { DeviceExtBase } from './device-ext-base';
import { extAppContextHolder } from './ui-app-context';

/**
 * Both steps are needed: init installs the API overrides, stores the link and reads the device for
 * the first time, and onConnected then completes the connection. Tests of a failed start call init
 * alone.
 */
async function connect(ext: DeviceExtBase, link: DeviceLink = fakeLink()) {
  await ext.init(link, 'WIFI');
  await ext.onConnected();
}

beforeEach(() => {
  // Each key reads as 'true' and writes are dropped, so no test sees what an earlier one has
  // stored.
  vi.stubGlobal('localStorage', { getItem: () => 'true', setItem: () => undefined });
});

afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

describe('construction', () => {
  it('makes the parts in their order and announces the device last', () => {
    const order: string[] = [];
    // Returns a factory that notes its name when it is called. The one for 'device info' stands in
    // as a method of the processing part, so it notes the moment when that method is called and
    // not the creation of a part.
    const part =
      (name: string, made: object = {}) =>
      () => {
        order.push(name);
        return made as never;
      };
    const ext = createFakeExt({
      definition: { cover: 'machine.png', power: 10 },
      parts: {
        errors: part('errors'),
        processing: part('processing', { setupProcessingEvent: part('device info') }),
        segmentedProcess: part('segmentedProcess'),
        firmware: part('firmware'),
        wifiConfig: part('wifiConfig'),
        gcodeBuilder: part('gcodeBuilder'),
      },
    });
    expect(order).toEqual([
      'errors',
      'processing',
      'segmentedProcess',
      'firmware',
      'wifiConfig',
      'gcodeBuilder',
      'device info',
    ]);
    // The serial number starts as an empty string, so the instance id is the bare 'PV210'. Once
    // the device reports A1 it becomes 'PV210:A1'.
    expect(ext.deviceInfo).toEqual({ cover: 'machine.png', power: 10, snCode: '', version: '' });
    expect([ext.instanceId, ext.version, ext.connected]).toEqual(['PV210', '1.0.0', false]);
  });

  // The app type is matched exactly: 'VYX' in capitals gets the kws id, just like a missing type.
  // An id given as a function is handed on as it is, without a call.
  it.each([
    ['vyx', 'vyx-a'],
    ['kws', 'kws-a'],
    [undefined, 'kws-a'],
    ['VYX', 'kws-a'],
  ])('resolves the content ids for the app type %s', (appType, id) => {
    const firmwareContentId = () => 'own';
    const extContentId = { vyx: 'vyx-a', kws: 'kws-a' };
    const { config } = createFakeExt({
      definition: { extContentId, firmwareContentId },
      appContext: { appType },
    });
    expect([config.extContentId, config.firmwareContentId]).toEqual([id, firmwareContentId]);
  });
});

// Both extensions share one definition object. Everything is changed on the first and read on the
// second, so a default that is shared instead of created for each extension shows up as a leak,
// also in nested values such as the layer list.
it('keeps two machines of one model apart', async () => {
  const definition = fakeDefinition({ version: '2.0.0' });
  const [a, b] = [createFakeExt({ definition }), createFakeExt({ definition })];
  const heard = vi.fn();
  b.on('UPDATE_DEVICE_INFO', heard);
  const stores = [new ExtReactiveStore(a), new ExtReactiveStore(b)];

  await connect(a, fakeLink({ deviceInfo: async () => ({ snCode: 'A1', power: 5 }) }));
  a.walkBorderParams = { power: 9, speed: 9, mode: 'rect' };
  a.taskDeviceInfo = { totalTime: 60 };
  a.data = { customProjectData: { height: 3 } };
  a.pageViewConfig.isPreviewHeaderNoticeShow.value = true;
  a.updateReactiveData('processing.visible', true);
  (stores[0]!.data.processing as { layer: unknown[] }).layer.push('first');
  void a.whenReceiveCmd('M100');

  expect([a.instanceId, b.instanceId]).toEqual(['PV210:A1', 'PV210']);
  expect(heard).not.toHaveBeenCalled();
  expect([b.connected, b.apis, b.data, b.extInfo]).toEqual([false, null, {}, {}]);
  expect(b.walkBorderParams).toEqual({ power: 3, speed: 160 });
  expect(b.taskDeviceInfo).toEqual({ totalTime: '' });
  expect(b.pageViewConfig.isPreviewHeaderNoticeShow.value).toBe(false);
  expect(b.reactiveData.processing).toEqual({ visible: false });
  expect((stores[1]!.data.processing as { layer: unknown[] }).layer).toEqual([]);
  expect(new ExtReactiveStore(b).data).toEqual(stores[1]!.data);
  // Ends the wait that was begun above. Otherwise it would run into its limit of 30 seconds and
  // reject with nobody to handle it.
  a.executeCmdResolveMap('M100');
});

describe('the connection', () => {
  it('tells that the laser head is unknown, and still keeps the known power', async () => {
    const ext = createFakeExt({ definition: { power: 20 } });
    await connect(ext, fakeLink({ deviceInfo: async () => ({ snCode: 'A1', power: 0 }) }));
    expect(ext.extInfo).toEqual({ laserHeadNotDetected: true });
    expect(ext.deviceInfo.power).toBe(20);
    // Dropping a field takes it out of the new answer, not out of the known data, so A1 is still
    // there afterwards.
    await ext.initDeviceInfo(['snCode']);
    expect(ext.deviceInfo).toMatchObject({ snCode: 'A1', connectIdentity: '10.0.0.2', connected: true });
  });

  // Were an empty serial number merged, the instance id would fall back from 'PV210:A1' to
  // 'PV210', and the host would see another device.
  it.each([null, undefined, ''])(
    'stays the same device when it reports %o as its serial number',
    async (snCode) => {
      const ext = createFakeExt();
      await connect(ext, fakeLink({ deviceInfo: async () => ({ snCode: 'A1' }) }));
      ext.overrideApis({ deviceInfo: async () => ({ snCode }) });
      await ext.initDeviceInfo();
      expect(ext.instanceId).toBe('PV210:A1');
    },
  );

  it.each([
    [true, 'cloud'],
    [false, 'lan'],
  ])('reads the device over the cloud only while nothing else is up: %s', async (isMqttConnected, name) => {
    const ext = createFakeExt();
    // isCloudConnected is true in both rows, which shows that it doesn't decide. readDeviceInfo
    // goes by isMqttConnected, and by whether the link has getAllDeviceInfo at all.
    ext.connector = {
      isMqttConnected,
      isLocalConnected: !isMqttConnected,
      isCloudConnected: true,
      isNewProtocol: true,
    };
    const getAllDeviceInfo = async () => ({ deviceInfo: { name: 'cloud' } });
    const link = fakeLink({ deviceInfo: async () => ({ name: 'lan' }), getAllDeviceInfo });
    expect((await ext.init(link, 'WIFI')).info).toEqual({ name });
  });

  it('does not take the answer of a lost connection for the state of the device', async () => {
    const ext = createFakeExt();
    await connect(ext);
    let answer!: (info: object) => void;
    ext.overrideApis({ deviceInfo: () => new Promise((resolve) => (answer = resolve)) });
    const reading = ext.initDeviceInfo();
    // The question is still open here. Its answer arrives after the disconnection and claims
    // connected: true, which must not bring the device back.
    ext.onDisconnect('remoteClose');
    answer({ currentStatus: 'START_PROCESS', connected: true });
    await reading;
    expect(ext.deviceInfo).toMatchObject({ currentStatus: 'DISCONNECT', connected: false });
    // A channel alone doesn't make the device connected: onConnectStatusChange also needs the
    // stored link, which is gone after the disconnection.
    ext.onConnectStatusChange(false, true);
    expect(ext.connected).toBe(false);
  });

  it('is not up when a channel connects after a failed start', async () => {
    const ext = createFakeExt();
    const silent = fakeLink({ deviceInfo: () => Promise.reject(new Error('timeout')) });
    await expect(ext.init(silent, 'WIFI')).rejects.toThrow('timeout');
    // The failed init has removed its link again, so there is no device that the new channels
    // could mark as connected.
    ext.onConnectStatusChange(true, true);
    expect(ext.connected).toBe(false);
  });

  it('keeps what the device has reported since it was asked', async () => {
    const ext = createFakeExt();
    await connect(ext);
    // The report comes between question and answer, so its START_PROCESS is newer than the
    // BEFORE_START of the answer. Just the field that was reported is kept; the name is still
    // taken from the answer.
    ext.overrideApis({
      async deviceInfo() {
        ext.updateDeviceInfo({ currentStatus: 'START_PROCESS' });
        return { currentStatus: 'BEFORE_START', name: 'A' };
      },
    });
    await ext.initDeviceInfo();
    expect(ext.deviceInfo).toMatchObject({ currentStatus: 'START_PROCESS', name: 'A' });
  });

  it('gives the answer to the newest question, though an older one is answered meanwhile', async () => {
    const ext = createFakeExt();
    let answerLate = (_: object) => {};
    // The older question stays open until the newer one, while it is being answered itself,
    // resolves it and waits for its end. So 'old' is delivered first and must not make the newer
    // answer count as outdated.
    const older = askTogether(ext, () => new Promise<object>((resolve) => (answerLate = resolve)));
    await askTogether(ext, async () => {
      answerLate({ name: 'old' });
      await older;
      return { name: 'new' };
    });
    expect(ext.deviceInfo.name).toBe('new');
  });

  it('is in processing by the raw or the translated status, and only while connected', async () => {
    const ext = createFakeExt({
      definition: { process: { processingStateMap: { P_WORKING: 'START_PROCESS' } } },
    });
    await connect(ext, fakeLink({ deviceInfo: async () => ({ currentStatus: 'P_WORKING' }) }));
    // The device lists use the second one.
    const shown = () => [ext.isInProcessing, ext.deviceInfo.isInProcessing];
    // P_WORKING counts because the definition translates it to START_PROCESS, and 'drain' below
    // counts by its raw name without a translation. P_IDLE is neither, so both values become
    // false.
    expect(shown()).toEqual([true, true]);
    ext.deviceInfo = { currentStatus: 'drain' };
    expect(shown()).toEqual([true, true]);
    ext.deviceInfo = { currentStatus: 'P_IDLE' };
    expect(shown()).toEqual([false, false]);
    ext.deviceInfo = { currentStatus: 'P_WORKING' };
    ext.connected = false;
    expect(ext.isInProcessing).toBe(false);
  });

  it('renames the device everywhere, but never to nothing', async () => {
    const setDeviceName = vi.fn();
    const ext = createFakeExt();
    const toast = vi.spyOn(ext.ui, 'showOvdToast');
    const link = fakeLink({ setDeviceName });
    // The first of two starts with the same link, as when a start is tried again. If the overrides
    // were added to the link's own functions, one rename would run them twice and updateUsedDevice
    // would be called twice.
    await ext.init(link, 'WIFI');
    await connect(ext, link);
    const remember = vi.spyOn(ext, 'updateUsedDevice');
    // A name of blanks is refused before the request, so the machine isn't asked at all.
    await expect(ext.setDeviceName('  ')).rejects.toMatchObject({ code: 'COMMON_OPERATION_FAIL' });
    expect(setDeviceName).not.toHaveBeenCalled();
    expect(toast).toHaveBeenCalledWith({ icon: 'info', message: 'device.setting.name_is_empty' });
    await ext.setDeviceName('Mine');
    expect(setDeviceName).toHaveBeenCalledWith({ data: { deviceName: 'Mine' } });
    expect(ext.deviceInfo).toMatchObject({ name: 'Mine', deviceName: 'Mine' });
    expect(ext.deviceInfo.name).toBe('Mine');
    expect(remember).toHaveBeenCalledExactlyOnceWith({ name: 'Mine' });
  });
});

describe('waiting for a command', () => {
  it('serves the last of several callers, also when an older one gives up', async () => {
    const ext = createFakeExt();
    const user = new AbortController();
    const older = ext.whenReceiveCmd('M100', 1000, { signal: user.signal });
    const newer = ext.whenReceiveCmd('M100', 1000);
    // The older wait ends after the newer one has taken its place under M100. It may remove just
    // its own entry, or the command below would find nobody waiting.
    user.abort('left');
    await expect(older).rejects.toEqual({ error: 'abort', reason: 'left' });
    ext.executeCmdResolveMap('M100');
    expect(await newer).toBe('M100');
  });

  it('ends after its time', async () => {
    await expect(createFakeExt().whenReceiveCmd('M5', 1)).rejects.toThrow('wait M5 timeout.');
  });
});

describe('messages', () => {
  // An empty string and a message without content both clear the tip. One with content is shown,
  // and its teleport target 'body' is replaced by '#processTab'.
  it.each<[KeepAliveMessageData | '', KeepAliveMessageData | undefined]>([
    ['', undefined],
    [{ content: undefined }, undefined],
    [
      { content: 'tip', teleport: 'body' },
      { content: 'tip', teleport: '#processTab' },
    ],
  ])('shows or clears the tip that stays: %o', (message, shown) => {
    const ext = createFakeExt();
    const show = vi.spyOn(ext.ui, 'showKeepAliveMessage');
    const clean = vi.spyOn(ext.ui, 'cleanKeepAliveMessage');
    ext.setKeepAliveMsg(message);
    expect(show.mock.lastCall?.[0]).toEqual(shown);
    expect(clean).toHaveBeenCalledTimes(shown ? 0 : 1);
    // A message with scene 1 is neither shown nor cleared here, so the sum stays at the one call
    // from before.
    ext.setKeepAliveMsg({ content: 'other', scene: 1 });
    expect(show.mock.calls.length + clean.mock.calls.length).toBe(1);
  });

  it('takes a message away with the page that it belongs to', async () => {
    const ext = createFakeExt();
    const destroy = vi.spyOn(ext.ui, 'destroyMessage');
    expect(ext.handleRouteMessage({ key: 'percent' })).toBeDefined();
    const { currentRoute } = ext.appContext.router as unknown as { currentRoute: { value: object } };
    currentRoute.value = { name: 'home' };
    // Lets the reaction to the changed route run first, as it comes in a microtask and not at the
    // assignment.
    await Promise.resolve();
    expect(destroy).toHaveBeenCalledWith({ key: 'percent', immediateClose: undefined });
    expect(ext.handleRouteMessage({ key: 'percent' })).toBeUndefined();
  });

  it('keeps the host context for dialogs', () => {
    const context = { app: 'host' } as never;
    createFakeExt().setUiAppContext(context);
    expect(extAppContextHolder.appContext).toBe(context);
    // The holder is shared by the whole module, so the context would otherwise stay for later
    // tests.
    extAppContextHolder.setAppContext(undefined);
  });
});

// A power of 0 falls back to defaultPower, and a list of powers is joined by the template string,
// so [10, 2] gives '10,2W'. Without canSwitchPower the text is empty, even at a known power of 20.
it.each([
  [{ canSwitchPower: true }, 20, '20W'],
  [{ canSwitchPower: true, defaultPower: [10, 2] }, 0, '10,2W'],
  [{}, 20, ''],
])('writes the power of %o into the tab', (definition, power, text) => {
  const postMessageToMain = vi.fn();
  const ext = createFakeExt({ definition, deviceContext: { postMessageToMain } });
  ext.deviceInfo = { power };
  ext.updateTabInfo();
  expect(postMessageToMain.mock.lastCall).toEqual([
    'UpdateTabInfo',
    { id: undefined, extId: 'Printer', power: text },
  ]);
});
