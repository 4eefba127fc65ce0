import { vi } from 'vitest';
import { createFakeStorage } from '@/ext-framework/contract/fake-storage';
import type { SabloMaxDevice } from '@/exts/laser/device/sablo-max-device';
import { createFakeLaser } from '@/exts/laser/fake-laser';
import { readSpot } from '../phone/kit/height-spot';
import { decodePng } from '../phone/kit/png';
import { joinExtension, type Passage } from './join-extension';
import type { SimulatedMachine } from './simulated-machine';

/** What a phone keeps when its app is restarted. */
export function createPhone() {
  return { storage: createFakeStorage(), dialog: { warning: vi.fn() }, kit: { isBroken: false } };
}

/** A job that the phone itself sends to old firmware. */
export interface PhonePost {
  url: string;
  content?: string;
  onProgress?(percent: number): void;
}

/** For tests: a laser's extension on a phone that measures heights on the photos of the machine. */
export function createLaserOnPhone(
  Laser: typeof SabloMaxDevice,
  phone = createPhone(),
  post = async ({ url, content }: PhonePost): Promise<unknown> =>
    (await fetch(url, { method: 'POST', body: content })).json(),
) {
  let photo: Blob | undefined;
  const measure = async () => {
    const height = readSpot(await decodePng(Buffer.from(await photo!.arrayBuffer())));
    return { code: Number(phone.kit.isBroken), data: { measure_z: height } };
  };
  const ok = async () => ({ code: 0 });
  const ext = createFakeLaser(Laser, {
    deviceContext: {
      appDataPath: '/data',
      fileHelper: {
        // The photos, but no correction of the camera.
        exists: async (path: string) => path.endsWith('.jpg'),
        writeData: async (_: string, data: unknown) => {
          if (data instanceof Blob) photo = data;
        },
        readGcode: async () => 'G0X1Y1\nG1X2Y2S10',
        copyFileToNewFile: ok,
        resizeAndSaveImage: ok,
        removeSync: ok,
        readBlob: async () => photo,
      },
      zqm: {
        lr320CoincideMeasure: ok,
        lr340AutoFocusSync: ok,
        lr320Measure: measure,
        lr340MeasureLOCALSync: measure,
        lr360MeasureLOCALSync: measure,
        smartCardRecognitionCorrectImageSync: ok,
      },
      uploadGcode: post,
    },
    appContext: {
      dialog: phone.dialog,
      updateBackImg() {},
      utils: {
        storage: () => phone.storage,
        gtmDeviceException() {},
        taskManager: { tempTask: {}, getTask: () => ({ id: '' }) },
      },
    },
  });
  return { ext, lastPhoto: () => photo! };
}

/** Connects the extension and the machine. Calling the result disconnects them. */
export async function joinLaser(
  ext: SabloMaxDevice,
  machine: SimulatedMachine,
  pass?: Passage,
): Promise<() => void> {
  const part = await joinExtension(ext as never, machine, pass);
  // Only browsers report the progress of a download.
  ext.overrideApis({
    captureGlobalImage: (send, _, request) => send!({ ...request, onDownloadProgress: undefined }),
  });
  return part;
}
