/*
 * Tests the stops of prints on the UV printer: new ones, paused ones that go on, and one resumed
 * after a power loss. What `prepare` sends is not counted, so the user's stops fall only on
 * requests of the part under test.
 */
import { sleep } from '@/common/timing';
import type { Ext } from '@/exts/PV220';
import { uvFiles } from '@/exts/PV220/model/files';
import { testUvStops, type UvStops, until } from './test-uv';

const cancels: UvStops = {
  cancel: (ext) => ext.cancelProcessing(),
  'cancel its own': (ext) => ext.processManager.cancel(),
};
const start: UvStops = { ...cancels, 'cancel its transfer': (ext) => ext.cancelUploadRipSource('') };
const withPause: UvStops = { ...cancels, pause: (ext) => ext.pauseProcessing() };
const done = async () => undefined;

await testUvStops('uv-prints', ({ machine }) => {
  const isComing = ({ taskQueue }: Ext) => taskQueue.isBringingPrint || machine.ways.phase!() === 'workready';
  // Starting may return before the print has reached the printer. Waiting until it is no longer
  // coming keeps the requests of that time within the work.
  async function print(ext: Ext, start: () => Promise<unknown> = () => ext.processManager.startTask()) {
    await start();
    while (isComing(ext)) await sleep(200);
  }
  async function pause(ext: Ext) {
    await print(ext);
    await ext.pauseProcessing();
    // The app itself must know of the pause before the work under test continues the print.
    await until(() => ext.processManager.getProcessingState().stage === 'PAUSE_PROCESS');
  }

  return {
    'a print that goes on': { prepare: pause, begin: (ext) => ext.continueProcess(), stops: withPause },
    'a print that goes on with hot heads': {
      prepare: pause,
      begin: (ext) => ext.headTempContinueProcess(),
      stops: withPause,
    },
    'a print': { begin: (ext) => print(ext), stops: start },
    'a print that a power loss has cut off': {
      every: 3,
      async prepare(ext) {
        const { powerDownInfo } = ext.apis!;
        // The real request is still sent, so the user can stop at it, and only its answer is
        // replaced. The original was taken out above, as `ask` would otherwise call itself.
        const ask = (...request: Parameters<typeof powerDownInfo>) =>
          powerDownInfo(...request).then(() => ({ id: 'U1', powerDownPass: 3 }));
        Object.assign(ext.apis!, { powerDownInfo: ask });
        const exists = async (path: string) => path.endsWith(uvFiles.prnParam);
        Object.assign(ext.fileHelper, { exists, writeJSON: done, rename: done });
        Object.assign(ext.processing, { getWorkDescData: async () => ({}) });
      },
      // `print` calls this function without its object, so it must not depend on `this`.
      begin: (ext) => print(ext, ext.startPowerDownResume),
      stops: start,
    },
  };
});
