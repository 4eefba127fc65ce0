/*
 * Gathers the phone, cloud and storage services for the set-up of machines in one object, which
 * both view models share. A listener on the MQTT client, registered when the module loads, records
 * the machines reported as bound, and the same record is handed to the view models as `notices`.
 */
import { isRecord } from '@/common/records';
import { gLinkGlobal } from '@/main/bridge/platform';
import { QoApi } from '@/main/services/facade';
import { getDomain } from '@/main/shell/environment/environment';
import { defaultHttpClient } from '@/main/shell/http/request';
import { localization } from '@/main/shell/localization/localization';
import { ModuleBridge } from '@/main/shell/session/module-bridge';
import { deviceTokenStore, uploadCloudDeviceToken } from '../channel/app-wiring';
import { readNotice, readPayload } from '../cloud/account-messages';
import { mqttClient } from '../cloud/app-wiring';
import { BleConfigWifiViewModel } from './ble-config-wifi-view-model';
import { BoundDeviceNotices } from './run/bound-device-notices';
import type { ProvisioningServices } from './run/provisioning-run';
import { RememberedPasswords } from './run/remembered-passwords';

export const boundDeviceNotices = new BoundDeviceNotices();

mqttClient.on('message', (topic, payload) => {
  const message = readPayload(payload);
  if (!isRecord(message)) return;
  // The last part of the topic goes along with the message: `a/b/42` gives `42`. A topic without a
  // slash is passed whole, as -1 + 1 is 0.
  const notice = readNotice(message, topic.slice(topic.lastIndexOf('/') + 1));
  if (notice?.type === 'bound') boundDeviceNotices.record(notice.device);
});

const services: ProvisioningServices = {
  link: QoApi.configWifi,
  phone: {
    isAndroid: () => gLinkGlobal.gLinkIsAndroid,
    app: QoApi.app,
    permission: QoApi.permission,
    // Outside Android, the object that also serves as the link answers for Bluetooth.
    bluetooth: () => (gLinkGlobal.gLinkIsAndroid ? QoApi.bluetooth : QoApi.configWifi),
  },
  passwords: new RememberedPasswords(QoApi.secureStorage, localStorage),
  cloud: {
    http: defaultHttpClient,
    // Token, host and user are functions, so that a set-up after a new login or a change of region
    // doesn't work with old values.
    getToken: () => ModuleBridge.getUToken(),
    getHost: () => getDomain().domain.orvel,
  },
  notices: boundDeviceNotices,
  getUserId: () => ModuleBridge.getUserInfo()?.uuid,
  saveToken: (userId, deviceId, token) => deviceTokenStore.save(userId, deviceId, token),
  uploadCloudToken: uploadCloudDeviceToken,
  notifyLoginExpired: () => ModuleBridge.notifyUTokenExpired(),
  logout: () => ModuleBridge.logout(),
  translate: (key) => localization.text(key),
};

// Two classes, since a page keeps one view model of each.

/** Drives the set-up for the popup of the page. */
export class PopupConfigWifiViewModel extends BleConfigWifiViewModel {
  constructor() {
    // With false, descriptions stay untranslated keys, and an expired login logs the user out.
    super(services, false);
  }
}

/** Drives the set-up for the native screens. */
export class NativeConfigWifiViewModel extends BleConfigWifiViewModel {
  constructor() {
    // With true, descriptions are translated, and an expired login is only notified.
    super(services, true);
  }
}
