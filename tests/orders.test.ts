import { expect, test, vi } from 'vitest';
import { fakeContexts } from '@/ext-framework/core/fake-ext';
import type { DeviceExt } from '@/ext-framework/device-ext';
import { PATIENCE } from './patience';

// Each request that has a machine do something says what, so that nothing else is ordered meanwhile. No stop does.

const modules = import.meta.glob<{ Ext: new (contexts: object, platform: string) => DeviceExt }>(
  '/exts/*/index.ts',
);

/** All extensions are loaded first. */
const LOADING_MS = 4 * PATIENCE;

const stops = /^(stop|cancel|pause)[A-Z]/;
/** Questions, settings, modes, and what ends something. */
const passing = /^(get|is|query|set|open|enter|exit|close|stop|cancel|pause|finish|complete|clear|sync)[A-Z]/;
/** The same by other names, lights and pictures, and what waits in a queue until it is started. */
const others = `
  addonStatus automationMode backupFiles baseConfig camera cameraSnap captureGlobalImage captureLocalImage captureSideImage
  checkBoardZeroDetection configWifi connectInfo controlAccessoryViaPlatform controlLaserHead controlLed createTask
  customAccessoriesList deviceInfo deviceStateSync deviceWakeup displayControl downLoadConfig downLoadFlamePicture
  executeBind exportLog exposure fileDownloadRequest fileTransferFinish fileUploadRequest focusParameter gapStatus
  inkTankInfo ip ircutControl laminatorControl lidState listWifi log logTar machineLock maintenanceTank modeSwitch
  motionDelayTime motionStop notifyTaskInfo powerDownInfo processing purifierInfo resetAxisPosition resetFireRecord
  resetWaitCount rollerControl rotateControl runningStatus sendFontPackage shakeHands smokeFan smokingFanStatus
  startCalibration startHeadCooling startHeating startMeasure startRIP taskCacheInfo tempHumity transferFinished turnLight
  updateCalibData updateFirmWareProgress uploadPD uploadPrx version weakLaser workingInfo writeSnCode`.split(
  /\s+/,
);

test(
  'a request that has a machine act says what it does',
  async () => {
    vi.stubGlobal('localStorage', { getItem: () => null, setItem() {} });
    const taskManager = { tempTask: {}, getTask: () => ({}) };
    const storage = () => ({ get() {}, set() {} });
    const utils = { storage, taskManager, gtmDeviceException() {}, getVYXStorage: () => '' };
    const faults = new Set<string>();
    for (const [path, load] of Object.entries(modules)) {
      const { Ext } = await load();
      const ext = new Ext(fakeContexts({ appContext: { utils } }), 'Mobile');
      for (const useNewProtocol of [true, false]) {
        ext.useNewProtocol = useNewProtocol;
        for (const { name, does, upload, download } of ext.networkProtocols ?? []) {
          const isFile = (upload || download) && !name.includes('Firmware');
          const isHarmless = isFile || passing.test(name) || others.includes(name);
          if (does ? stops.test(name) : !isHarmless) faults.add(`${path} ${name}`);
        }
      }
    }
    expect([...faults]).toEqual([]);
  },
  LOADING_MS,
);
