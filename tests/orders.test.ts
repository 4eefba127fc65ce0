/*
 * Loads every extension under `/exts` with fake contexts and checks its table of requests, without
 * any machine. The first test goes by names: a request must either declare in `does` what it makes
 * the machine do, or be known as harmless. The second passes payloads to `activityOf`, for
 * requests that begin or end something depending on their data. Both try each extension with the
 * new protocol and without it.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { activityOf } from '@/ext-framework/contract/device-api';
import { fakeContexts } from '@/ext-framework/core/fake-ext';
import type { DeviceExt } from '@/ext-framework/device-ext';
import { PATIENCE } from './patience';

// Each request that makes a machine do something says what, so that nothing else is ordered meanwhile. A stop says nothing.

const modules = import.meta.glob<{ Ext: new (contexts: object, platform: string) => DeviceExt }>(
  '/exts/*/index.ts',
);

/** All extensions are loaded first. */
const LOADING_MS = 4 * PATIENCE;

/**
 * The capital letter keeps this to whole first words: `stopWalkBorder` matches, `motionStop`
 * doesn't.
 */
const stops = /^(stop|cancel|pause)[A-Z]/;
/** Questions, settings, modes, and requests that end something. */
const passing = /^(get|is|query|set|open|enter|exit|close|stop|cancel|pause|finish|complete|clear|sync)[A-Z]/;
/** The same under other names, lights and pictures, and tasks that wait in a queue until they are started. */
const others = `
  addonStatus automationMode backupFiles baseConfig camera cameraSnap captureGlobalImage captureLocalImage captureSideImage
  checkBoardZeroDetection configWifi connectInfo controlAccessoryViaPlatform controlLed createTask customAccessoriesList
  deviceInfo deviceStateSync deviceWakeup displayControl downLoadConfig downLoadFlamePicture
  executeBind exportLog exposure fileDownloadRequest fileTransferFinish fileUploadRequest focusParameter gapStatus
  inkTankInfo ip ircutControl laminatorControl lidState listWifi log logTar machineLock maintenanceTank modeSwitch
  motionDelayTime motionStop notifyTaskInfo powerDownInfo processing purifierInfo resetAxisPosition resetFireRecord
  resetWaitCount rollerControl rotateControl runningStatus sendFontPackage shakeHands smokeFan smokingFanStatus
  startCalibration startHeadCooling startMeasure startRIP taskCacheInfo tempHumity transferFinished turnLight
  updateCalibData updateFirmWareProgress uploadPD uploadPrx version weakLaser workingInfo writeSnCode`.split(
  /\s+/,
);

// Reads find nothing and writes are dropped, so no extension sees what another has stored.
beforeEach(() => void vi.stubGlobal('localStorage', { getItem: () => null, setItem() {} }));

async function createExt(path: string): Promise<DeviceExt> {
  // The glob gives loaders, not modules, so an extension is imported only here. The path must be
  // exactly a key of `modules`.
  const { Ext } = await modules[path]!();
  const taskManager = { tempTask: {}, getTask: () => ({}) };
  const storage = () => ({ get() {}, set() {} });
  const utils = { storage, taskManager, gtmDeviceException() {}, getVYXStorage: () => '' };
  return new Ext(fakeContexts({ appContext: { utils } }), 'Mobile');
}

test(
  'a request that makes a machine act says what it does',
  async () => {
    // Faults are gathered first, so that one run names them all; the set keeps one that occurs
    // under both protocols from being listed twice.
    const faults = new Set<string>();
    for (const path of Object.keys(modules)) {
      const ext = await createExt(path);
      for (const useNewProtocol of [true, false]) {
        // Set before `networkProtocols` is read, since the table may depend on it.
        ext.useNewProtocol = useNewProtocol;
        for (const { name, does, upload, download } of ext.networkProtocols ?? []) {
          // A file transfer needs no `does`, except one for firmware, which has to pass by its
          // name or declare itself.
          const isFile = (upload || download) && !name.includes('Firmware');
          const isHarmless = isFile || passing.test(name) || others.includes(name);
          // Wrong in two ways: `stopWalkBorder` with a `does`, or `startPrint` without one.
          if (does ? stops.test(name) : !isHarmless) faults.add(`${path} ${name}`);
        }
      }
    }
    expect([...faults]).toEqual([]);
  },
  LOADING_MS,
);

// Each row has the extension, the request, the expected activity, a payload that begins it and one
// that ends it.
test.each([
  [
    'PV220',
    'startHeating',
    'heat',
    { target_temp1: 30, target_temp2: 0 },
    { target_temp1: 25, target_temp2: 25 },
  ],
  ['PV230', 'setRoaster', 'heat', { action: 'setTemp', value: 120 }, { action: 'setTemp', value: 0 }],
  ['LR390', 'controlLaserHead', 'heat', { value: 120 }, { value: 0 }],
  ['LR390', 'setPowerResume', 'make', { action: 'start' }, { action: 'cancel' }],
])(
  'what burns or heats at a %s (%s) begins only while that answers, and ends at any time',
  async (id, name, activity, start, end) => {
    const ext = await createExt(`/exts/${id}/index.ts`);
    for (const useNewProtocol of [true, false]) {
      ext.useNewProtocol = useNewProtocol;
      // Where a name occurs more than once in the table, the last entry is the one tested.
      const entry = ext.networkProtocols!.findLast((row) => row.name === name)!;
      // For `controlLaserHead`, 120 has to give "heat" and 0 `undefined`, so the same request is
      // free to end what it began.
      expect([start, end].map((data) => activityOf(entry, { data }))).toEqual([activity, undefined]);
    }
  },
  LOADING_MS,
);
