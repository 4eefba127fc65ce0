import { compareVersion } from '@/common/versions';
import type { DeviceInfo } from '../../contract/device-info';
import { normalizeFirmwareVersion } from '../../firmware/package-versions';

interface FeatureGate {
  /** Missing when every firmware has the feature. */
  minFirmware?: string;
}

/** By feature and extension id. Models that are not listed do not report the feature. */
export const featureGates: Readonly<Record<string, Readonly<Partial<Record<string, FeatureGate>>>>> = {
  factoryReset: {
    LR360: { minFirmware: '40.56.023.00.ht4' },
    FennowMax: { minFirmware: '40.41.018.2020.01.ht4' },
    LR310: { minFirmware: '40.51.021.00.ht1' },
    LR350: { minFirmware: '40.55.021.00.ht1' },
    SabloMax: { minFirmware: '40.52.018.00.ht0' },
    LR330: { minFirmware: '40.53.008.00.ht0' },
  },
};

/** While the firmware version isn't known, features that depend on it are left out. */
export function allFeatureSupports({
  id,
  deviceInfo,
}: {
  readonly id: string;
  readonly deviceInfo: DeviceInfo;
}): Record<string, boolean> {
  const supports: Record<string, boolean> = {};
  for (const [feature, gates] of Object.entries(featureGates)) {
    const gate = gates[id];
    if (!gate) continue;
    const version = normalizeFirmwareVersion(deviceInfo.firmware?.package_version || deviceInfo.version);
    if (!gate.minFirmware) supports[feature] = true;
    else if (version) {
      supports[feature] = compareVersion(version, normalizeFirmwareVersion(gate.minFirmware)) >= 0;
    }
  }
  return supports;
}
