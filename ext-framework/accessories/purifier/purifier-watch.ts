import { isRecord } from '@/common/records';
import { hasPassed } from '@/common/timing';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { trackAccessoryConnect } from '../../core/log/track-usage';
import type { DeviceReport } from '../../core/reports/report-map';
import { accLog, accLogError } from '../accessory-log';
import { AccessoryConnectStatus, type AccessoryEntry } from '../accessory-service';
import { ACCESSORY_INFO_KEYS } from '../accessory-timing';
import type { Clock } from '../clock';
import { AutoGear } from './auto-gear';
import { debounced } from './debounced';
import {
  AccessoryType,
  accessoryName,
  FILTER_LETTERS,
  faultsOf,
  type PurifierFault,
  parseFilterLife,
  parsePurifierReport,
  purifierFaults,
} from './parsers';
import { clearPurifierInfo, mergePurifierInfo, purifierOf } from './purifier-record';

const LIST = 'list';
const PURIFIER = 'purifier';

const REPORT_QUIET_MS = 800;
const FILTER_LIFE_QUIET_MS = 1000;
const MESSAGE_REFRESH_MS = 3000;

/** Boards by the ids that the machines give them. */
export const AccessoryBoard = { PURIFIER: 'EXT_PURIFIER', DONGLE: 'EXT_DONGLE' } as const;

const IGNORE_ALARM = 'device.flame_alarm.false_detected.positive_text';

/** What the alarm of a fault has beside its exception. */
const alarmExtras: Readonly<Record<PurifierFault, object>> = {
  S1: { confirmLabelKey: 'device.process.continue', showNewConfirmText: true },
  S2: { confirmLabelKey: IGNORE_ALARM },
  S4: { confirmLabelKey: IGNORE_ALARM },
};

/** Keeps what is known of one machine's purifier up to date, and raises the purifier's alarms. */
export class PurifierWatch {
  readonly autoGear: AutoGear;

  /** A purifier reports in bursts. */
  readonly handlePurifierReport = debounced((text: string) => this.takePurifierReport(text), REPORT_QUIET_MS);

  readonly updateFilterLife = debounced(
    (tokens: readonly string[]) => this.takeFilterLife(tokens),
    FILTER_LIFE_QUIET_MS,
  );

  /** The last one of a burst tells of something, too: a purifier comes a moment after its dongle. */
  private readonly refreshBehindMessages = debounced(
    () => this.ext.connected && this.refreshAccessoryList(),
    MESSAGE_REFRESH_MS,
  );

  private lastMessageRefreshAt = 0;

  constructor(
    private readonly ext: DeviceExtBase,
    private readonly clock: Clock,
  ) {
    this.autoGear = new AutoGear(ext, this);
  }

  /** Accessories report with a bare text, on every channel and under any module. */
  takeReport({ info, type }: DeviceReport): void {
    const text = isRecord(info) ? info.mcode : info;
    if (typeof text !== 'string') return;
    if (text.startsWith('M')) {
      if (text.split(/\s/, 1)[0] === 'M9039') this.handlePurifierReport(text);
    } else if (type === 'CONNECT' || type === 'DISCONNECT') void this.handleAccessoryReport(text, type);
  }

  /** Of the UV printer, whose accessory platform tells only that something has changed. */
  onAccessoryMessageReport(): void {
    const { ext, clock } = this;
    ext.firmware?.feedAccessoryMessageReport();
    const now = clock.now();
    if (!hasPassed(MESSAGE_REFRESH_MS, this.lastMessageRefreshAt, now)) {
      this.refreshBehindMessages();
      return;
    }
    this.lastMessageRefreshAt = now;
    void this.refreshAccessoryList();
  }

  /** The linked accessories by their field in the device's information; null when nobody could tell. */
  async queryConnectedAccessories(): Promise<Map<string, AccessoryEntry> | null> {
    const { ext } = this;
    try {
      const list = await ext.accessInfo?.getConnectedList();
      const linked = list?.filter(
        ({ connectedStatus }) => connectedStatus === AccessoryConnectStatus.SUCCESS,
      );
      return linked ? new Map(linked.map((entry) => [entry.infoKey ?? '', entry])) : null;
    } catch (error) {
      accLogError(ext, LIST, 'query connected list failed', error);
      return null;
    }
  }

  async refreshAccessoryList(): Promise<Map<string, AccessoryEntry> | null> {
    const { ext } = this;
    const linked = await this.queryConnectedAccessories();
    if (!linked) {
      accLog(ext, LIST, 'refresh skipped => query failed, keep last snapshot');
      return null;
    }
    for (const key of ACCESSORY_INFO_KEYS) {
      await this.refresh(linked.get(key)).catch((error) =>
        accLogError(ext, LIST, `refresh ${key} failed`, error),
      );
    }
    accLog(ext, LIST, `refresh done => ${[...linked.keys()].join(',') || 'none'}`);
    return linked;
  }

  private async refresh(entry?: AccessoryEntry): Promise<void> {
    const { ext } = this;
    // What another one has said is not true of this one.
    const knownId = purifierOf(ext)?.id;
    if (!entry || (knownId && knownId !== entry.id)) this.forget();
    if (!entry) return;
    mergePurifierInfo(ext, { ...entry, name: accessoryName(entry, ext.formatMsg) });
    if (entry.type !== AccessoryType.PURIFIER) return;
    const info = await ext.accessInfo!.getPurifierInfo();
    // It may have left meanwhile.
    if (purifierOf(ext)?.id !== entry.id) return;
    mergePurifierInfo(ext, info);
    this.withdrawAlarms(info.exception);
  }

  async handleAccessoryReport(board: string, action: string): Promise<void> {
    const { ext } = this;
    accLog(ext, LIST, 'report =>', board, action);
    const isPurifier = board === AccessoryBoard.PURIFIER;
    if (!isPurifier && board !== AccessoryBoard.DONGLE) return;
    const alarm = ext.getExceptionsByKey(isPurifier ? 'PURIFIER DISCONNECT' : 'DONGLE DISCONNECT');
    if (action === 'DISCONNECT') {
      if (isPurifier) this.trackLink('disconnect');
      // The job goes on, and its smoke stays in the room.
      if (alarm && purifierOf(ext) && ext.isInProcessing) ext.onReceiveError(alarm);
      this.forget();
    } else if (action === 'CONNECT') {
      if (alarm) ext.deviceErrorManager.withdrawError(alarm.code);
      await this.refreshAccessoryList();
      if (!isPurifier) return;
      this.trackLink('connect');
      if (this.autoGear.isSupported) this.autoGear.applyAutoPurifierGear('dongle CONNECT report');
    }
  }

  /** What it has said last would make half a purifier of none. */
  private forget(): void {
    this.handlePurifierReport.cancel();
    this.updateFilterLife.cancel();
    clearPurifierInfo(this.ext);
    this.withdrawAlarms();
  }

  /** Of all faults but those that it still has. */
  private withdrawAlarms(exception?: string | null): void {
    const faults = faultsOf(exception);
    const over = purifierFaults.filter((fault) => !faults.includes(fault));
    for (const fault of over) this.ext.deviceErrorManager.withdrawError(`M9039 ${fault}`);
  }

  private trackLink(status: 'connect' | 'disconnect'): void {
    trackAccessoryConnect({ accessories_SN: purifierOf(this.ext)?.snCode, status, result: 'success' });
  }

  private takePurifierReport(text: string): void {
    const { ext } = this;
    accLog(ext, PURIFIER, 'report =>', text);
    const { gear, exception, faults, filterTokens } = parsePurifierReport(text);
    if (gear) {
      accLog(ext, PURIFIER, 'gear changed by report =>', gear);
      mergePurifierInfo(ext, { purifierGear: gear });
    }
    // A fault that is over must not stay on the screen.
    if (filterTokens) {
      if (purifierOf(ext)) mergePurifierInfo(ext, { exception: exception ?? null });
      this.withdrawAlarms(exception);
    }
    if (faults.length) accLog(ext, PURIFIER, `fault ${exception} => ${faults.join('+')}`);
    for (const fault of faults) {
      const known = ext.getExceptionsByKey(`M9039 ${fault}`);
      ext.onReceiveError({ ...known!, isShowHowToResolve: false, ...alarmExtras[fault] });
    }
    if (filterTokens) this.updateFilterLife(filterTokens);
  }

  private takeFilterLife(tokens: readonly string[]): void {
    const { ext } = this;
    const life = parseFilterLife(mockedTokens(ext) ?? tokens);
    const known = purifierOf(ext)?.cartridgeLifeList ?? [];
    if (life.length === known.length && life.every((value, at) => Object.is(value, known[at]))) return;
    accLog(ext, PURIFIER, 'filter life changed =>', life);
    mergePurifierInfo(ext, { cartridgeLifeList: life });
  }
}

/** For trying old filters out. */
function mockedTokens(ext: DeviceExtBase): string[] | undefined {
  try {
    const life: unknown = JSON.parse(localStorage.getItem('mockFilterLife') ?? 'null');
    if (!Array.isArray(life)) return undefined;
    const tokens = FILTER_LETTERS.map((letter, at) => `${letter}${life[at]}`);
    accLog(ext, PURIFIER, 'filter life mocked by localStorage', tokens);
    return tokens;
  } catch {
    return undefined;
  }
}
