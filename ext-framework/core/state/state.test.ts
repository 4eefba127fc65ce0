/*
 * Runs a fake extension and its page state through the changes that a device, the canvas and the
 * pages cause, and checks what is kept and what is announced. Most tests build the extension with
 * `createFakeExt`, replace the few parts or contexts they watch with spies, and then assign a
 * record or call a lifecycle method. The last group wraps such an extension in an
 * `ExtReactiveStore` and sets dotted paths, so that the hooks of these paths run. Tests share no
 * stored entries, as each one starts with an empty `localStorage`.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import type { DeviceException } from '../../contract/device-exception';
import { createFakeExt, type FakeExtOptions, fakeLink } from '../fake-ext';
import { ExtReactiveStore } from './ext-reactive-store';

// The map is made anew before each test. Otherwise a note that one test stores, such as that the
// learning guide was shown, could change the result of the next.
beforeEach(() => {
  const stored = new Map<string, string>();
  vi.stubGlobal('localStorage', {
    // A missing key must give null, not undefined, as in the browser's storage.
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  });
});

// Undone here and not at the end of a test, as a failed expectation would skip the rest of that
// test and leave fake timers on for the next.
afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

describe('records of an extension', () => {
  it("keeps a known power when the device reports none, in the caller's record too", () => {
    const ext = createFakeExt({ definition: { power: 10 } });
    const report: DeviceInfo = { power: 0, currentStatus: 'FINISH_PROCESS' };
    const heard = vi.fn();
    ext.on('UPDATE_DEVICE_INFO', heard);
    ext.deviceInfo = report;
    // The reported 0 gives way to the 10 of the definition. The setter changes the passed object
    // itself, so a caller who uses the report again reads 10 as well.
    expect([report.power, ext.deviceInfo.power]).toEqual([10, 10]);
    expect(heard).toHaveBeenCalledExactlyOnceWith(
      expect.objectContaining({ instanceId: 'PV210', power: 10 }),
      report,
    );
    // The report had no such field, so the extension has added the time itself.
    expect(ext.deviceInfo.lastProcessingTime).toBeTypeOf('number');
  });

  it('merges records and replaces lists in the data', () => {
    const ext = createFakeExt();
    ext.data = { list: [1, 2, 3], bgData: { a: { bgUrl: '1', bgImg: 1 } } };
    // Lists aren't merged by index, which would give [4, 2, 3]. Records are, so `a` survives
    // although only `b` is assigned.
    ext.data = { list: [4], bgData: { b: { bgUrl: '2', bgImg: 2 } } };
    expect(ext.data).toEqual({
      list: [4],
      bgData: { a: { bgUrl: '1', bgImg: 1 }, b: { bgUrl: '2', bgImg: 2 } },
    });
  });

  it('announces the whole extension info', () => {
    const ext = createFakeExt();
    const heard = vi.fn();
    ext.on('UPDATE_EXT_INFO', heard);
    ext.extInfo = { showScan: true };
    // Only `layer` is assigned here, but listeners get `showScan` from the assignment before too,
    // so they needn't keep earlier values.
    ext.extInfo = { layer: 1 };
    expect(heard).toHaveBeenLastCalledWith({ showScan: true, layer: 1, instanceId: 'PV210' });
  });
});

describe('events of an extension', () => {
  it('announces a connection once, and the learning guide once in three days', async () => {
    const postMessageToAllView = vi.fn();
    const postMessageToMain = vi.fn(async () => undefined);
    const ext = createFakeExt({ deviceContext: { postMessageToAllView, postMessageToMain } });
    const connected = vi.fn();
    ext.on('connected', connected);
    // Two rounds with two `onConnected` calls each. Four announcements would mean that the
    // repeated call isn't recognised, and one that a disconnect doesn't make the next connection
    // count as new.
    for (let i = 0; i < 2; i++) {
      await ext.init(fakeLink(), 'WIFI');
      ext.onConnectStatusChange(true, i === 1);
      await ext.onConnected();
      await ext.onConnected();
      ext.onDisconnect();
    }
    expect(postMessageToAllView).toHaveBeenCalledTimes(2);
    expect(connected).toHaveBeenCalledTimes(2);
    // Both rounds lie within the three days, so the second connection doesn't show the guide
    // again.
    expect(postMessageToMain.mock.calls).toEqual([['showLearningGuide', undefined]]);
    expect([ext.device, ext.firstStartProcess, ext.deviceInfo.currentStatus]).toEqual([
      undefined,
      true,
      'DISCONNECT',
    ]);
  });

  it('shows the errors of the current device only', () => {
    const insertDeviceError = vi.fn();
    const gtmDeviceException = vi.fn();
    const options = (instanceId: string): FakeExtOptions => ({
      appContext: { instanceId, utils: { storage: () => ({ get() {}, set() {} }), gtmDeviceException } },
      parts: { errors: () => ({ insertDeviceError, keepUnheard() {} }) as never },
    });
    // The app context names another instance than the extension's own PV210, so the error must
    // reach neither spy.
    createFakeExt(options('PV210:other')).onReceiveError({ code: 'E1' });
    expect([gtmDeviceException, insertDeviceError].map((fn) => fn.mock.calls.length)).toEqual([0, 0]);

    const receiveHandler = vi.fn();
    const own: DeviceException = { code: 'E2', receiveHandler };
    const ext = createFakeExt(options('PV210'));
    ext.onReceiveError({ code: 'E1' });
    ext.onReceiveError(own);
    // Two errors have come in, but only one call is expected here, while both must reach
    // `insertDeviceError`.
    expect(gtmDeviceException.mock.calls).toHaveLength(1);
    expect(receiveHandler).toHaveBeenCalledExactlyOnceWith(ext, own);
    expect(insertDeviceError).toHaveBeenCalledTimes(2);
  });

  // The columns are the address of the connection, the flag of the definition and the expected
  // number of checks. The last row shows that the flag alone isn't enough: with that address no
  // check is made.
  it.each([
    ['10.0.0.2', true, 1],
    ['10.0.0.2', false, 0],
    ['192.168.40.1', true, 0],
  ])(
    'looks for firmware through %s when the model allows it: %s',
    async (address, shouldCheckFirmware, checks) => {
      const checkShouldUpdate = vi.fn(async () => undefined);
      const ext = createFakeExt({
        definition: { shouldCheckFirmware },
        parts: { firmware: () => ({ checkShouldUpdate }) as never },
      });
      await ext.init({ ...fakeLink(), connectIdentity: address }, 'WIFI');
      await ext.onConnected();
      // From here on, asking for the accessory versions fails. `onActive` must resolve
      // nevertheless, as a rejection would end the test at the await.
      ext.getAccessoryVersions = () => Promise.reject(new Error('dongle gone'));
      await ext.onActive();
      expect(checkShouldUpdate).toHaveBeenCalledTimes(checks);
    },
  );

  it('exchanges the canvas plugin with the mode', () => {
    // Stands for the plugins registered on the canvas: that of the old mode, and a built-in one
    // which must survive the change.
    const held = new Set(['LASER_PLANE', 'ruler']);
    const canvas = {
      getPluginByName: (name: string) => held.has(name),
      unRegisterPluginByName: (name: string) => held.delete(name),
      plugins: [{ name: 'ruler', type: 'build-in' }],
    };
    const update = vi.fn();
    // All three modes share this entry and its spy, so a single call proves that only one of them
    // was updated.
    const entry = { update, createPluginInstance: () => undefined };
    const ext = createFakeExt({
      definition: {
        canvasPluginMap: { LASER_PLANE: entry, CURVE_PROCESS: entry, ruler: entry },
        modeMsgTip: { CURVE_PROCESS: 'tip.curve' },
      },
    });
    const show = vi.spyOn(ext.ui, 'showKeepAliveMessage');
    ext.dataSource = { currentDeviceData: { mode: 'CURVE_PROCESS' }, canvasManager: { canvas } } as never;
    ext.onDeviceValueChange({ prevData: { mode: 'LASER_PLANE' }, nextData: { mode: 'CURVE_PROCESS' } });
    // `ruler` has an entry in the plugin map as well, but the canvas lists it as built in, so only
    // LASER_PLANE is removed.
    expect([...held]).toEqual(['ruler']);
    expect(update).toHaveBeenCalledExactlyOnceWith({ ext, platform: 'Mobile', isOpen: true });
    expect(show).toHaveBeenCalledWith(expect.objectContaining({ content: 'tip.curve' }));
    // The pages start with LASER_PLANE, so this value can only come from the change.
    expect(ext.reactiveData.processingMode).toBe('CURVE_PROCESS');
  });
});

describe('the state of the pages', () => {
  it('clears an error flag after a while, but only the newest', async () => {
    // Must come before the first update, or the store would start a real timer that
    // `advanceTimersByTime` can't move.
    vi.useFakeTimers();
    const store = new ExtReactiveStore(createFakeExt());
    await store.update('formErrorMsgData.thicknessVisible', true);
    vi.advanceTimersByTime(3000);
    await store.update('formErrorMsgData.curveModelErrorVisible', true);
    // At 8000 ms in all, the second flag has had 5000 ms and is cleared. The first was set at 0
    // and is still true, so the second update has replaced its timer.
    vi.advanceTimersByTime(5000);
    expect(store.data.formErrorMsgData).toMatchObject({
      thicknessVisible: true,
      curveModelErrorVisible: false,
    });
  });

  it('opens and closes the page of a job without an editor', async () => {
    const ext = createFakeExt();
    // There is a canvas manager but no canvas in it. Neither opening nor closing may fail because
    // of that.
    ext.dataSource = { canvasManager: {} } as never;
    const store = new ExtReactiveStore(ext);
    for (const isVisible of [true, false]) {
      await store.update('processing.visible', isVisible);
      expect(store.data).toMatchObject({ processing: { visible: isVisible } });
    }
  });

  it('keeps the preview closed when a check refuses the job', async () => {
    // The same object must come out of `update`, so that the caller can still read its `code` and
    // `key`.
    const refusal = { code: -1, key: 'boundary', message: '' };
    const ext = createFakeExt({
      parts: {
        checks: { run: () => Promise.reject(refusal), codeOf: () => undefined },
        // These steps succeed, which leaves the check as the only reason for a refusal.
        processing: () =>
          ({ parseData: async () => undefined, setupProcessingEvent: () => undefined }) as never,
      },
    });
    const store = new ExtReactiveStore(ext, { own: { part: 1 } });
    await expect(store.update('cylinderPreviewVisible', true)).rejects.toBe(refusal);
    // The hook runs before the value is set, so its rejection leaves the flag at false. The state
    // given to the constructor stands beside the default one.
    expect(store.data).toMatchObject({ cylinderPreviewVisible: false, own: { part: 1 } });
    // Closing must work although the check would still refuse. The pairs are set one after the
    // other, so a rejection of the first would keep the second from being set.
    await store.update([
      ['cylinderPreviewVisible', false],
      ['a.new.path', 2],
    ]);
    // The missing objects `a` and `new` are made on the way to `path`.
    expect(store.data.a).toEqual({ new: { path: 2 } });
  });
});
