import { reactive } from 'vue';
import type { BridgeEvent } from '../../bridge/hub';
import { gLinkGlobal } from '../../bridge/platform';
import { call, nativeClient } from '../native-client';

type AdEvent =
  | { eventName: 'downloadApkProgress'; data: unknown }
  | { eventName: 'systemInfo'; data: { batteryInfo?: object; wifiInfo?: object } }
  | { eventName: 'aoaConnected'; data: object };

/** Sends one value under a name; all of these calls are for Android only. */
const named = (name: string) => ({ params: (value: unknown) => ({ [name]: value }), offAndroid: undefined });
const plain = { params: () => ({}), offAndroid: undefined };
const question = { params: () => ({}), offAndroid: false };

const calls = {
  is12Inch: call<() => boolean>(5000, question),
  is32Inch: call<() => boolean>(5000, question),
  restartApp: call(5000, plain),
  cancelDownload: call(5000, plain),
  appHasNewVersion: call(5000, plain),
  enableBar: call<(enable: boolean) => unknown>(5000, named('enable')),
  goToSystemApp: call<(packageName: string) => unknown>(5000, named('packageName')),
  installApk: call<(apkPath: string) => unknown>(5000, named('apkPath')),
};

/** The Android system around the app, and the USB link to a machine. */
export class AdClient extends nativeClient('ad', calls) {
  readonly systemInfo = reactive({
    batteryInfo: { isCharging: false, percentage: -1 },
    wifiInfo: { description: 0, rssi: -70, signalLevel: 'MEDIUM', ssid: '' },
  });
  readonly aoaConn = reactive({ connected: false, ip: '', port: 28900, updateTime: 0 });
  private onDownloadProgress?: (progress: unknown) => void;

  getSystemInfo() {
    return this.systemInfo;
  }

  async downloadApk(url: string, onProgress?: (progress: unknown) => void): Promise<unknown> {
    if (!gLinkGlobal.gLinkIsAndroid) return undefined;
    this.onDownloadProgress = onProgress;
    return this.request('downloadApk', { url });
  }

  override processEvent(event: BridgeEvent): void {
    const { eventName, data } = event as AdEvent;
    if (eventName === 'downloadApkProgress') {
      this.onDownloadProgress?.(data);
    } else if (eventName === 'systemInfo') {
      Object.assign(this.systemInfo.batteryInfo, data.batteryInfo);
      Object.assign(this.systemInfo.wifiInfo, data.wifiInfo);
    } else if (eventName === 'aoaConnected') {
      Object.assign(this.aoaConn, data, { updateTime: Date.now() });
    }
  }
}
