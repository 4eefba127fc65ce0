/*
 * Builds an extension for tests on a fake phone that holds a plain program and one with a G22 in
 * front. Its file helper reads from that same phone, so a test can change a file through the
 * returned `phone`.
 */
import type { Platform } from '@/ext-framework/contract/platform';
import { fakeContexts } from '@/ext-framework/core/fake-ext';
import type { Lr310Ext } from '@/exts/LR310/device/lr310-ext';
import { FakePlatform } from '@/gcode/job/fake-platform';

export const JOB = 'G90\nG0X10Y10\nG1X20Y20S500\n';

/** For tests: a Sablo's extension on a phone that keeps two programs for it. */
export function createSabloOnPhone(Model: typeof Lr310Ext) {
  const phone = new FakePlatform();
  phone.files.set('task/gcode.txt', JOB).set('task/warm.txt', `G22\n${JOB}`);
  const readBlob = async (path: string) => new Blob([await phone.fs.read2Str(path)]);
  const fileHelper = { ...phone.fs, readString: phone.fs.read2Str, readBlob };
  const taskManager = { tempTask: {}, getTask: () => undefined };
  // The storage keeps nothing, so a read from it finds no value.
  const utils = { storage: () => ({ get() {}, set() {} }), gtmDeviceException() {}, taskManager };
  const contexts = fakeContexts({
    appContext: { utils },
    deviceContext: { fileHelper, appDataPath: phone.appDataPath },
  });
  return { ext: new Model(contexts, 'Mobile' as Platform), phone };
}
