import { isRecord } from '@/common/records';
import { hasPassed } from '@/common/timing';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { trackAccessoryConnect } from '../../core/log/track-usage';
import type { DeviceReport } from '../../core/reports/report-map';
import { accLog, accLogError } from '../accessory-log';
import { AccessoryConnectStatus, type AccessoryEntry } from '../accessory-service';
import type { Clock } from '../clock';
import { AutoGear } from './auto-gear';
import { debounced } from './debounced';
import { JobGear } from './job-gear';
import {
  AccessoryType,
  accessoryName,
  FILTER_LETTERS,
  parseFilterLife,
  parsePurifierReport,
} from './parsers';
import { DONGLE_GONE, PURIFIER_GONE, PurifierAlarms } from './purifier-alarms';
import { ACCESSORY_INFO_KEYS, clearPurifierInfo, mergePurifierInfo, purifierOf } from './purifier-record';

const LIST = 'list';
const PURIFIER = 'purifier';

const REPORT_QUIET_MS = 800;
const FILTER_LIFE_QUIET_MS = 1000;
const MESSAGE_REFRESH_MS = 3000;
const LOOKS = 5;
const LOOK_AGAIN_MS = 3000;

/** Boards by the ids that the machines give them. */
export const AccessoryBoard = { PURIFIER: 'EXT_PURIFIER', DONGLE: 'EXT_DONGLE' } as const;

/** The linked accessories by their field in the device information. Null when some of the answers are missing. */
type LinkedAccessories = Map<string, AccessoryEntry> | null;

/** Keeps what is known of one machine's purifier up to date, and raises the purifier's alarms. */
export class PurifierWatch {
  readonly autoGear: AutoGear;
  readonly jobGear: JobGear;

  /** A purifier sends several reports at once. Only the last one counts. */
  readonly handlePurifierReport = debounced((text: string) => this.takePurifierReport(text), REPORT_QUIET_MS);

  readonly updateFilterLife = debounced(
    (tokens: readonly string[]) => this.takeFilterLife(tokens),
    FILTER_LIFE_QUIET_MS,
  );

  /**
   * Looks once more after the last message of a burst, as it may be the important one: a purifier is connected a moment
   * after its dongle.
   */
  private readonly refreshBehindMessages = debounced(
    () => this.ext.connected && this.lookForAccessories(),
    MESSAGE_REFRESH_MS,
  );

  private lastMessageRefreshAt = 0;
  private lastLook?: Promise<LinkedAccessories>;
  /** Counts how often a purifier or dongle was connected or disconnected. */
  private changes = 0;
  private readonly alarms: PurifierAlarms;

  constructor(
    private readonly ext: DeviceExtBase,
    private readonly clock: Clock,
    private readonly outdateAnswers: () => void,
  ) {
    this.autoGear = new AutoGear(ext, this);
    this.alarms = new PurifierAlarms(ext);
    this.jobGear = new JobGear(ext, this, this.alarms);
  }

  /** Accessories report by a bare text, on every channel and under any module. */
  takeReport({ info, type }: DeviceReport): void {
    const text = isRecord(info) ? info.mcode : info;
    if (typeof text !== 'string') return;
    if (text.startsWith('M')) {
      if (text.split(/\s/, 1)[0] === 'M9039') this.handlePurifierReport(text);
    } else if (type === 'CONNECT' || type === 'DISCONNECT') void this.handleAccessoryReport(text, type);
  }

  /** For the UV printer, whose accessory platform only tells that something has changed. */
  onAccessoryMessageReport(): void {
    const { ext, clock } = this;
    ext.firmware?.feedAccessoryMessageReport();
    const now = clock.now();
    if (!hasPassed(MESSAGE_REFRESH_MS, this.lastMessageRefreshAt, now)) {
      this.refreshBehindMessages();
      return;
    }
    this.lastMessageRefreshAt = now;
    void this.lookForAccessories();
  }

  /** All accessories that are paired with the machine, also those that are out of reach. Null without an answer. */
  private async queryPairedAccessories(): Promise<AccessoryEntry[] | null> {
    const { ext } = this;
    try {
      return (await ext.accessInfo?.getConnectedList()) ?? null;
    } catch (error) {
      accLogError(ext, LIST, 'query connected list failed', error);
      return null;
    }
  }

  /**
   * To be called after a connection or a report, and before a print. Asks several times, so that a single lost answer
   * doesn't leave a purifier off or unnoticed.
   */
  lookForAccessories(): Promise<LinkedAccessories> {
    const look: Promise<LinkedAccessories> = this.look(() => this.lastLook === look);
    this.lastLook = look;
    return look;
  }

  private async look(isLast: () => boolean): Promise<LinkedAccessories> {
    const { ext, clock } = this;
    const { device } = ext;
    for (let look = 1; ; look++) {
      this.outdateAnswers();
      const linked = await this.refreshAccessoryList(look < LOOKS);
      if (linked || look === LOOKS) return linked;
      await clock.sleep(LOOK_AGAIN_MS);
      if (!ext.connected || ext.device !== device) return null;
      // A newer search is running, and its result counts for this call, too. Otherwise every report would add one more
      // search while the purifier is silent.
      if (!isLast()) return this.lastLook!;
    }
  }

  /** With `isAskedAgain`, the known record stays if the dongle doesn't answer. */
  async refreshAccessoryList(isAskedAgain = false): Promise<LinkedAccessories> {
    const { ext, changes } = this;
    const paired = await this.queryPairedAccessories();
    // If something was connected or disconnected meanwhile, the list may be outdated.
    if (!paired || changes !== this.changes) {
      accLog(ext, LIST, 'refresh skipped => no answer of now, keep last snapshot');
      return null;
    }
    const isLinked = (entry: AccessoryEntry) => entry.connectedStatus === AccessoryConnectStatus.SUCCESS;
    const linked = new Map(paired.filter(isLinked).map((entry) => [entry.infoKey ?? '', entry]));
    const known = purifierOf(ext)?.id;
    const isSilent = known && !linked.size && !(await this.tellLoss(known, paired));
    if (isSilent && isAskedAgain) return null;
    let isAllTold = true;
    for (const key of ACCESSORY_INFO_KEYS) {
      const isTold = await this.refresh(linked.get(key)).catch((error) => {
        accLogError(ext, LIST, `refresh ${key} failed`, error);
        return false;
      });
      if (!isTold) isAllTold = false;
    }
    accLog(ext, LIST, `refresh done => ${[...linked.keys()].join(',') || 'none'}`);
    return isAllTold ? linked : null;
  }

  /** Answers false if the dongle doesn't answer, as it may only be busy. */
  private async tellLoss(known: string, paired: readonly AccessoryEntry[]): Promise<boolean> {
    const { ext, alarms } = this;
    if (paired.some(({ id }) => id === known)) alarms.raiseForJob(PURIFIER_GONE);
    if (paired.length) return true;
    if (await ext.isDongleConnected()) return false;
    alarms.raiseForJob(DONGLE_GONE);
    return true;
  }

  /** Answers whether the accessory has answered. */
  private async refresh(entry?: AccessoryEntry): Promise<boolean> {
    const { ext, alarms } = this;
    const known = purifierOf(ext)?.id;
    // The known values belong to another purifier, or to one that is gone.
    if (!entry || (known && known !== entry.id)) this.forget();
    if (!entry) return true;
    alarms.withdraw(PURIFIER_GONE, DONGLE_GONE);
    mergePurifierInfo(ext, { ...entry, name: accessoryName(entry, ext.formatMsg) });
    if (entry.type !== AccessoryType.PURIFIER) return true;
    const info = await ext.accessInfo!.getPurifierInfo();
    // The purifier may have been disconnected meanwhile.
    if (purifierOf(ext)?.id !== entry.id) return false;
    mergePurifierInfo(ext, info);
    if (info.purifierGear === undefined) return false;
    alarms.takeFound(info.exception);
    this.jobGear.takeFound();
    return true;
  }

  async handleAccessoryReport(board: string, action: string): Promise<void> {
    const { ext, alarms } = this;
    accLog(ext, LIST, 'report =>', board, action);
    const isPurifier = board === AccessoryBoard.PURIFIER;
    if (!isPurifier && board !== AccessoryBoard.DONGLE) return;
    this.changes++;
    const alarm = isPurifier ? PURIFIER_GONE : DONGLE_GONE;
    if (action === 'DISCONNECT') {
      if (isPurifier) this.trackLink('disconnect');
      // A running job goes on, but its smoke would stay in the room.
      if (purifierOf(ext)) alarms.raiseForJob(alarm);
      this.forget();
    } else if (action === 'CONNECT') {
      // The alarm stays until the purifier is found: it may be gone again by then, or still be missing behind its dongle.
      this.jobGear.noteChange();
      await this.lookForAccessories();
      if (!isPurifier) return;
      this.trackLink('connect');
      if (this.autoGear.isSupported) this.autoGear.applyAutoPurifierGear('dongle CONNECT report');
    }
  }

  /** Also drops reports that still wait: they would create a record of a purifier that is gone. */
  private forget(): void {
    const [dropped = ''] = this.handlePurifierReport.cancel() ?? [];
    if (purifierOf(this.ext)) this.jobGear.noteChange(parsePurifierReport(dropped).gear);
    this.updateFilterLife.cancel();
    clearPurifierInfo(this.ext);
    this.alarms.withdrawOver();
  }

  private trackLink(status: 'connect' | 'disconnect'): void {
    trackAccessoryConnect({ accessories_SN: purifierOf(this.ext)?.snCode, status, result: 'success' });
  }

  private takePurifierReport(text: string): void {
    const { ext, alarms } = this;
    accLog(ext, PURIFIER, 'report =>', text);
    const { gear, exception, faults, filterTokens } = parsePurifierReport(text);
    if (gear) {
      accLog(ext, PURIFIER, 'gear changed by report =>', gear);
      mergePurifierInfo(ext, { purifierGear: gear });
    }
    // A report with filters is complete: faults that it doesn't name are over, and must not stay on the screen.
    if (filterTokens) {
      if (purifierOf(ext)) mergePurifierInfo(ext, { exception: exception ?? null });
      alarms.withdrawOver(exception);
    }
    if (faults.length) accLog(ext, PURIFIER, `fault ${exception} => ${faults.join('+')}`);
    alarms.takeReported(exception);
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

/** Lets developers try worn filters. */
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
