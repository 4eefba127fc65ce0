import type { DeviceException } from '../contract/device-exception';
import { hostPage } from '../contract/host-page';
import { getAccessoryDocUrl } from './doc-links';
import { accessoryImages } from './pictures/accessory-images';

const fixed = { canBeIgnored: false, isShowHowToResolve: false };

/** The phone translates `title` and `content` itself. The page uses the same texts under `msg`. */
const purifierFault = (code: 'S1' | 'S2' | 'S4', img: string): DeviceException => ({
  code: `M9039 ${code}`,
  img,
  title: `device_plugin_error_m9039_${code.toLowerCase()}_title`,
  content: `device_plugin_error_m9039_${code.toLowerCase()}_content`,
  msg: `device.plugin.error.m9039_${code.toLowerCase()}`,
  useNativeI18n: true,
  ...fixed,
});

/** The alarms of accessories, for the `deviceExceptions` of models whose machines can have some. */
export const accessoryExceptions: Readonly<Record<string, DeviceException>> = {
  /** The door is open. */
  'M9039 S1': purifierFault('S1', accessoryImages.large_purifier_gap_open),
  /** Filters are missing or wrongly in. */
  'M9039 S2': purifierFault('S2', accessoryImages.large_purifier_error),
  /** The fan has stopped. */
  'M9039 S4': {
    ...purifierFault('S4', accessoryImages.large_purifier_error),
    faqUrl: getAccessoryDocUrl('supportVentraStalled'),
  },
  'PURIFIER DISCONNECT': {
    code: 'PURIFIER DISCONNECT',
    img: hostPage.__APP_BUILD__
      ? accessoryImages.purifier_disconnected_phone
      : accessoryImages.purifier_disconnected,
    msg: 'device.plugin.error.purifier_disconnect',
    ...fixed,
  },
  'DONGLE DISCONNECT': {
    code: 'DONGLE DISCONNECT',
    img: accessoryImages.dongle_disconnect,
    msg: 'device.plugin.error.bluetooth_disconnect',
    ...fixed,
  },
};
