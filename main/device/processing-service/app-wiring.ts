/*
 * Wires the processing service to the current device and to a G-code generator whose modules are
 * imported on demand.
 */
import { getAppDataPath } from '@/main/bridge/app-home';
import { QoApi } from '@/main/services/facade';
import { deviceManager } from '../manager/app-wiring';
import { KwsProcessingService } from './kws-processing-service';

async function loadGenerator() {
  const [{ GcodeGeneratorService }, { createGeneratorPlatform }] = await Promise.all([
    import('@/gcode/service'),
    import('@/gcode/host'),
  ]);
  const host = {
    // A getter, so that the path is looked up on each read.
    get appDataPath() {
      return getAppDataPath();
    },
    fs: QoApi.fileHelper,
    zqm: QoApi.wasmKit,
  };
  return new GcodeGeneratorService(createGeneratorPlatform(host));
}

export const kwsProcessingService = new KwsProcessingService({
  device: deviceManager,
  getAppDataPath,
  loadGenerator,
});
