import { sleep } from '@/common/timing';
import { domain2ip } from '../../auth/device-domain';

export type DiagnosisCheckType = 'wifi' | 'vpn' | 'stability';
export type DiagnosisCheckStatus = 'pending' | 'loading' | 'success' | 'fail';

/** One check of the phone's network. All texts are message keys. */
export interface DiagnosisCheckItem {
  label: string;
  type: DiagnosisCheckType;
  status: DiagnosisCheckStatus;
  title: string;
  goBtnText: string;
  /** What the user can do if the check fails, step by step. */
  description: readonly string[];
}

/** In the order in which they run. */
const diagnosisChecks: readonly Omit<DiagnosisCheckItem, 'status'>[] = [
  {
    type: 'wifi',
    label: 't7k_app.network_consistency_wlan',
    title: 't7k_app.wifi_connectivity_issues',
    goBtnText: 't7k_app.go_to_settings',
    description: ['t7k_app.wifi_check_current', 't7k_app.wi_fi_device', 't7k_app.reconnect_the_device_1'],
  },
  {
    type: 'vpn',
    label: 't7k_app.vpn',
    title: 't7k_app.vpn_issues',
    goBtnText: 't7k_app.go_to_settings',
    description: ['t7k_app.go_settings_vpn', 't7k_app.vpn_enabled_please', 't7k_app.reconnect_the_device'],
  },
  {
    type: 'stability',
    label: 't7k_app.wifi_stability',
    title: 't7k_app.network_instability_issues',
    goBtnText: 't7k_app.go_to_settings',
    description: [
      't7k_app.signal_full_signal',
      't7k_app.avoid_high_bandwidth',
      't7k_app.possible_try_switching',
      't7k_app.restored_try_reconnecting',
    ],
  },
];

/** The machine whose connection failed. Unknown fields are missing. */
export interface DiagnosedDevice {
  usbIp?: string;
  isBind?: boolean;
  /** The network that the machine is on. */
  wifi?: string;
  domain?: string;
  ip?: string;
}

/** What the checks need from the phone. */
export interface DiagnosisPhone {
  /** Asks the user for the permission if necessary. */
  mayReadWifiName(): Promise<boolean>;
  /** The empty text without a Wi-Fi; null or undefined if the phone doesn't tell. */
  getWifiName(): Promise<string | null | undefined>;
  isVpnOpen(): Promise<boolean>;
  ping(address: string, timeoutMs: number): Promise<boolean>;
}

const PINGS = 3;
const PING_TIMEOUT = 1500;
const SLOWEST_MEAN = 1000;
/** Gives the user time to read a result before the next check begins. */
const RESULT_PAUSE = 300;
/** Android returns this name while the phone's location is switched off, even if the app may use it. */
const UNKNOWN_NAME = '<unknown ssid>';

async function isOnSameWifi(device: DiagnosedDevice, phone: DiagnosisPhone): Promise<boolean> {
  // If one of the names is unknown, the check passes.
  if (device.usbIp || !device.isBind || !device.wifi || !(await phone.mayReadWifiName())) return true;
  const name = (await phone.getWifiName()) ?? UNKNOWN_NAME;
  return [device.wifi, UNKNOWN_NAME].includes(name);
}

async function isLinkStable(
  { domain, ip, usbIp }: DiagnosedDevice,
  phone: DiagnosisPhone,
  isStopped: () => boolean,
): Promise<boolean> {
  const address = (domain && domain2ip(domain)) || usbIp || ip;
  const started = Date.now();
  let areAllAnswered = true;
  for (let ping = 0; ping < PINGS && !isStopped(); ping++) {
    const isAnswered = address ? await phone.ping(address, PING_TIMEOUT).catch(() => false) : false;
    areAllAnswered &&= isAnswered;
  }
  return areAllAnswered && (Date.now() - started) / PINGS <= SLOWEST_MEAN;
}

const runs: Record<
  DiagnosisCheckType,
  (device: DiagnosedDevice, phone: DiagnosisPhone, isStopped: () => boolean) => Promise<boolean>
> = {
  wifi: isOnSameWifi,
  vpn: async (_, phone) => !(await phone.isVpnOpen()),
  stability: isLinkStable,
};

/**
 * Runs all checks, one after another, and publishes the list after every step. If a check itself fails, it counts as passed,
 * as it says nothing about the network.
 */
export async function runDiagnosis(
  device: DiagnosedDevice,
  phone: DiagnosisPhone,
  {
    publish,
    isStopped,
    onError,
  }: {
    publish(checks: DiagnosisCheckItem[]): void;
    isStopped(): boolean;
    onError(type: DiagnosisCheckType, error: unknown): void;
  },
): Promise<DiagnosisCheckItem[]> {
  const checks = diagnosisChecks.map((check): DiagnosisCheckItem => ({ ...check, status: 'pending' }));
  const mark = (at: number, status: DiagnosisCheckStatus) => {
    checks[at] = { ...checks[at]!, status };
  };
  publish([...checks]);
  for (const [at, { type }] of checks.entries()) {
    if (isStopped()) break;
    mark(at, 'loading');
    publish([...checks]);
    const hasPassed = await runs[type](device, phone, isStopped).catch((error) => {
      onError(type, error);
      return true;
    });
    mark(at, hasPassed ? 'success' : 'fail');
    await sleep(RESULT_PAUSE);
    publish([...checks]);
  }
  return checks;
}
