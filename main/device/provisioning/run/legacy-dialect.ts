/*
 * Speaks the plain-text protocol over the Bluetooth link: a request is a command followed by its
 * fields, and receive splits a reply at its blanks and picks the handler by the first word.
 * Networks and Wi-Fi results go to MachineReports, the serial number and the binding to
 * LegacyReports. Only requestDeviceId waits for an answer, with its resolver kept in onDeviceId
 * until M2502 arrives or reset gives up.
 */
import { createLogger } from '@/main/bridge/logger';
import { parseBleLegacyFrame } from '../frames/ble-legacy-frame';
import { sendBleLegacyCommand } from './ble-link';
import type { Dialect, MachineReports, ProvisioningRun } from './provisioning-run';
import { SetWifiStep } from './run-state';

const logger = createLogger('[蓝牙-wifi-绑定设备]');

export interface LegacyReports {
  onSerialNumber(sn: string): void;
  onBound(): void;
  onBindFailed(code: string): void;
}

/** Some fields begin with a letter that names their content. */
const withoutLetter = (field = '') => field.slice(1);

/** The protocol of older firmware: commands in plain text. Replies are accepted in every step. */
export class LegacyDialect implements Dialect {
  readonly wifiListTimeout = 30_000;
  readonly isListEndReported = true;
  private onDeviceId: ((id: string) => void) | undefined;

  constructor(
    private readonly run: Pick<ProvisioningRun, 'services'>,
    private readonly wifi: MachineReports,
    private readonly reports: LegacyReports,
  ) {}

  requestWifiList(): void {
    this.send('M2500');
  }

  sendWifi(name: string, password: string): void {
    this.send(password ? `M2501 ${name} ${password}` : `M2501 ${name}`);
  }

  /** Resolves with the empty text if the machine doesn't tell its id, or the wait was given up. */
  requestDeviceId(cloudUrl: string, timeZone: string): Promise<string> {
    // Resolves an earlier request first, as its promise would stay open once its resolver is
    // replaced.
    this.reset();
    return new Promise((resolve) => {
      this.onDeviceId = resolve;
      this.send(`M2504 ${cloudUrl} ${timeZone}`);
    });
  }

  sendBindCode(code: string): void {
    this.send(`M2503 A${code}`);
  }

  reset(): void {
    this.onDeviceId?.('');
    this.onDeviceId = undefined;
  }

  receive(chunk: readonly number[]): void {
    const text = parseBleLegacyFrame(chunk);
    if (text === undefined) {
      logger.error('==> 解析蓝牙数据失败');
      return;
    }
    const [command = '', ...fields] = text.split(' ');
    // A reply with an unknown command is dropped silently.
    this.replies[command]?.(fields);
  }

  private readonly replies: Record<string, ((fields: string[]) => void) | undefined> = {
    // Networks arrive one per reply with S2, and S3 or S4 ends the list.
    M2500: ([status, name, signal, security]) => {
      if (status === 'S2' && name && signal && security !== 'OPEN') this.takeNetwork(name, signal);
      if (status === 'S3' || status === 'S4') this.wifi.onNetworksEnd();
    },
    M2501: ([status, ip, sn]) => {
      if (status === 'A1') {
        // Reported before the Wi-Fi step, so the listener has the serial number when it hears of
        // the success. "A123" gives "123", a missing field the empty text.
        this.reports.onSerialNumber(withoutLetter(sn));
        this.wifi.onWifiStep(SetWifiStep.SET_WIFI_INFO);
      }
      // Here the first field is the error's code.
      if (status === 'A2') this.wifi.onWifiFailed(SetWifiStep.SET_WIFI_INFO, ip ?? '');
    },
    M2502: ([id]) => {
      // The machine gets this answer even when no request is waiting.
      this.send('M2502 A0');
      this.onDeviceId?.(withoutLetter(id));
      this.onDeviceId = undefined;
    },
    M2503: ([status, code]) => {
      if (status === 'A1') this.reports.onBound();
      if (status === 'A2') this.reports.onBindFailed(code ?? '');
    },
  };

  private takeNetwork(name: string, signal: string): void {
    try {
      this.wifi.onNetworks([{ name: decodeURIComponent(name), signal }]);
    } catch {
      logger.error('the name of a network is unreadable');
    }
  }

  private send(command: string): void {
    void sendBleLegacyCommand(this.run.services.link, command);
  }
}
