import { onlineDeviceManager } from '../list/app-wiring';
import { connectionManager } from '../manager/app-wiring';
import { boundDeviceNotices, NativeConfigWifiViewModel } from '../provisioning/app-wiring';
import { KwsConfigWifi } from './kws-config-wifi';

export const kwsConfigWifi = new KwsConfigWifi({
  // The native screens are no page, so their view model belongs to none.
  createViewModel: () => new NativeConfigWifiViewModel(),
  notices: boundDeviceNotices,
  findDevice: (id) => onlineDeviceManager.findDevice(id),
  removeDevice(device) {
    connectionManager.removeDeviceConnection(device);
    onlineDeviceManager.removeBoundDevice(device.id);
  },
});
