/*
 * Speaks the encrypted protocol over the Bluetooth link: the request methods send a command under
 * the current keys, and receive decrypts what comes back and hands each frame to a table of
 * replies. setMachine has to come before start, because start sends the new working keys under the
 * keys made from the name. Wi-Fi results go to MachineReports, the others to CurrentReports.
 * Between replies, awaitedStep holds the progress of joining the network, and onPairingEnd holds
 * the one endPairing call that waits.
 */
import { startLimit } from '@/common/timing';
import { createLogger } from '@/main/bridge/logger';
import { type BleKeys, nameKeys, newWorkingKeys } from '../frames/ble-keys';
import {
  BleCommand,
  type BleReply,
  parseAndDecryptPacket,
  parseBleProtocolVersion,
} from '../frames/ble-packet';
import { sendBleFrame } from './ble-link';
import type { Dialect, MachineReports, ProvisioningRun } from './provisioning-run';
import { ConfigWifiStep, SetWifiStep, type WifiNetwork } from './run-state';

const logger = createLogger('[蓝牙-wifi-绑定设备]');

/**
 * A reply carries the command it answers plus this offset: reply 130 belongs to command 2.
 */
const REPLY = 0x80;
const START_TIMEOUT = 3000;
const WIFI_SCAN_SECONDS = 4;
/**
 * Must stay below the timeout, or the second attempt is never sent. Now the command goes out at
 * once and again after one second.
 */
const BLE_DISCONNECT_ACK_RESEND_MS = 1000;
const BLE_DISCONNECT_ACK_TIMEOUT_MS = 2000;

/** The machine reports these steps by their position here. */
const WIFI_STEPS: readonly SetWifiStep[] = [
  SetWifiStep.SET_WIFI_INFO,
  SetWifiStep.CONNECT_ROUTER,
  SetWifiStep.CONNECT_NETWORK,
];

export interface CurrentReports {
  /** The machine has accepted the keys. */
  onStarted(protocolVersion: number): void;
  onStartRefused(): void;
  /** The code 0 means that the machine is in the account. */
  onBindReply(code: number): void;
  onToken(code: number, token: string): void;
}

interface ReplyRow {
  steps?: readonly ConfigWifiStep[];
  take(responseCode: number, text: string): void;
}

/**
 * Reads one entry such as "SG9tZQ== -50 WPA", which gives the name "Home". A missing third field
 * counts as WPA. Open networks and unreadable names give undefined, so one bad entry doesn't lose
 * the rest of the list.
 */
function readNetwork(entry: string): WifiNetwork | undefined {
  const [name = '', signal = '', encrypted = 'WPA'] = entry.split(' ');
  if (!name || encrypted === 'OPEN') return undefined;
  try {
    // atob returns one character per byte, so the bytes are rebuilt before they are read as UTF-8.
    // With "fatal", invalid bytes throw instead of turning into replacement characters.
    const bytes = Uint8Array.from(atob(name), (letter) => letter.charCodeAt(0));
    return { name: new TextDecoder('utf-8', { fatal: true }).decode(bytes), signal, encrypted };
  } catch {
    logger.error('the name of a network is unreadable');
    return undefined;
  }
}

/** The protocol of current firmware: encrypted frames, each answered by the machine. */
export class CurrentDialect implements Dialect {
  /**
   * The scan time given to the machine plus a margin for its reply: 4 * 1000 + 500 = 4500 ms.
   */
  readonly wifiListTimeout = WIFI_SCAN_SECONDS * 1000 + 500;
  readonly isListEndReported = false;
  private firstKeys: BleKeys = nameKeys();
  private keys: BleKeys = nameKeys();
  /**
   * The step that the next Wi-Fi reply must report. While it is undefined, such replies are
   * ignored.
   */
  private awaitedStep: SetWifiStep | undefined;
  private onPairingEnd: (() => void) | undefined;

  constructor(
    private readonly run: Pick<ProvisioningRun, 'services' | 'currentConfigWifiStep'>,
    private readonly wifi: MachineReports,
    private readonly reports: CurrentReports,
  ) {}

  /** The first keys are made from the machine's Bluetooth name. */
  setMachine(name?: string): void {
    this.firstKeys = nameKeys(name);
  }

  /** Gives the machine new keys for everything that follows. */
  start(cloudUrl: string, timeZone: string, region: string): void {
    // Replaced before sending, because receive decrypts with these keys, even the reply to START.
    // The frame itself goes out under firstKeys, as its text is what tells the machine the new
    // ones.
    this.keys = newWorkingKeys();
    const text = [cloudUrl, timeZone, region, this.keys.aes, this.keys.hmac].join(' ');
    void this.send(BleCommand.START, text, this.firstKeys, START_TIMEOUT);
  }

  requestWifiList(): void {
    void this.send(BleCommand.WIFI_LIST, String(WIFI_SCAN_SECONDS));
  }

  sendWifi(name: string, password: string): void {
    this.awaitedStep = SetWifiStep.SET_WIFI_INFO;
    // Both texts must be encoded already, since a blank would split them: "Home" and "a%20b"
    // become "Home a%20b;", an open network just "Home;".
    void this.send(BleCommand.SET_WIFI, `${password ? `${name} ${password}` : name};`);
  }

  sendBindCode(code: string): void {
    void this.send(BleCommand.BIND, code);
  }

  requestToken(): Promise<void> {
    return this.send(BleCommand.TOKEN);
  }

  /** Lets the machine leave its pairing mode. Completes when it has, or when it doesn't answer in time. */
  async endPairing(): Promise<void> {
    // A second call returns at once and doesn't wait for the first to complete.
    if (this.onPairingEnd) return;
    const send = () => void this.send(BleCommand.END_PAIRING);
    const resend = setTimeout(send, BLE_DISCONNECT_ACK_RESEND_MS);
    const stopLimit = startLimit(BLE_DISCONNECT_ACK_TIMEOUT_MS, () => this.releasePairingEnd());
    await new Promise<void>((resolve) => {
      this.onPairingEnd = resolve;
      send();
    });
    // Reached after the answer, the time limit or a reset, so no late resend follows.
    clearTimeout(resend);
    stopLimit();
  }

  releasePairingEnd(): void {
    this.onPairingEnd?.();
    this.onPairingEnd = undefined;
  }

  reset(): void {
    this.awaitedStep = undefined;
    this.releasePairingEnd();
  }

  receive(chunk: readonly number[]): void {
    try {
      // A chunk may complete several frames.
      let reply = parseAndDecryptPacket(chunk, this.keys.aes, this.keys.hmac);
      while (reply) {
        this.take(reply);
        reply = parseAndDecryptPacket([], this.keys.aes, this.keys.hmac);
      }
    } catch (error) {
      logger.error('==> 解析蓝牙数据失败', (error as Error).message);
    }
  }

  private take({ command, responseCode, plainText }: BleReply): void {
    const reply = this.replies[command - REPLY];
    if (!reply) logger.log('an unknown reply', command);
    else if (!reply.steps || reply.steps.includes(this.run.currentConfigWifiStep))
      reply.take(responseCode, plainText);
  }

  /** How each reply is handled. A reply with `steps` only counts in these. */
  private readonly replies: Record<number, ReplyRow | undefined> = {
    [BleCommand.START]: {
      // A slow machine may answer when its networks have already been asked for.
      steps: [ConfigWifiStep.CONFIG_REQUEST, ConfigWifiStep.GET_WIFI_LIST],
      take: (code, text) =>
        code === 0 ? this.reports.onStarted(parseBleProtocolVersion(text)) : this.reports.onStartRefused(),
    },
    [BleCommand.WIFI_LIST]: {
      steps: [ConfigWifiStep.GET_WIFI_LIST],
      // An empty list still calls onNetworks, with an empty array, while any other code than 0
      // ends the list.
      take: (code, text) =>
        code === 0
          ? this.wifi.onNetworks(text.split(';').flatMap((entry) => readNetwork(entry) ?? []))
          : this.wifi.onNetworksEnd(),
    },
    [BleCommand.SET_WIFI]: {
      steps: [ConfigWifiStep.BIND_WIFI],
      take: (code, text) => this.takeWifiReply(code, text),
    },
    [BleCommand.BIND]: { take: (code) => this.reports.onBindReply(code) },
    [BleCommand.TOKEN]: { take: (code, text) => this.reports.onToken(code, text) },
    [BleCommand.END_PAIRING]: { take: () => this.releasePairingEnd() },
  };

  private takeWifiReply(responseCode: number, progress: string): void {
    const { awaitedStep } = this;
    if (!awaitedStep) return;
    if (responseCode !== 0) {
      // Cleared before the report, so that a listener may call sendWifi again without its new step
      // being overwritten.
      this.awaitedStep = undefined;
      this.wifi.onWifiFailed(awaitedStep, String(responseCode));
      return;
    }
    const index = progress.charCodeAt(0);
    if (WIFI_STEPS[index] !== awaitedStep) {
      logger.log('not the step that is due', index, awaitedStep);
      return;
    }
    // After position 2 there is no entry, so this becomes undefined and the listener learns that
    // no step follows.
    this.awaitedStep = WIFI_STEPS[index + 1];
    this.wifi.onWifiStep(awaitedStep, this.awaitedStep);
  }

  private send(command: BleCommand, text = '', keys = this.keys, timeout?: number): Promise<void> {
    return sendBleFrame(this.run.services.link, command, keys, text, timeout);
  }
}
