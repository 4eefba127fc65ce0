/*
 * Creates the one KwsExtService that importers share, out of the managers and the cloud client
 * that their own modules have wired. The log functions are passed in as callbacks, so the service
 * reaches HTTP and the uploader only through them.
 */
import { envConfig } from '@/main/shell/environment/environment';
import { defaultHttpClient } from '@/main/shell/http/request';
import { localization } from '@/main/shell/localization/localization';
import { ModuleBridge } from '@/main/shell/session/module-bridge';
import { mqttClient } from '../cloud/app-wiring';
import { getHostType } from '../cloud/host-type';
import { onlineDeviceManager } from '../list/app-wiring';
import { deviceManager } from '../manager/app-wiring';
import { KwsExtService } from './kws-ext-service';

export const kwsExtService = new KwsExtService({
  deviceManager,
  onlineDeviceManager,
  mqttClient,
  localization,
  deviceLog: {
    async download(url) {
      const { data } = await defaultHttpClient.send<Blob>({ url, responseType: 'blob' });
      return data;
    },
    // The uploader's module is loaded on first use, and each call returns a new instance.
    async createUploader() {
      const { PresignedUploader } = await import('../upload/presigned-uploader');
      return new PresignedUploader(envConfig.request_common_url);
    },
    getUserToken: () => ModuleBridge.getUToken(),
    getHostType,
  },
});
