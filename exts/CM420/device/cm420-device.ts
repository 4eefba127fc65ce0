/*
 * Wraps the requests of one machine in methods that send a setting, read a state or move the head,
 * and keeps deviceInfo in step with the results. Settings mostly pass through one private writer,
 * which records a value only after its request has resolved. Readings such as the lid state go
 * into deviceInfo before they are returned, and moves are handed to functions that take this
 * instance. A method that needs a free machine awaits checkIdle first, which rejects when it is
 * busy. What the user may end runs inside runCancelable, whose signal is also the default for
 * measurements.
 */
import { failureText } from '@/common/failure-text';
import { isRecord, type PlainRecord } from '@/common/records';
import { sleep } from '@/common/timing';
import type { DeviceRequest } from '@/ext-framework/contract/device-api';
import { plainConfig, type SettingsForm, writeSettings } from '@/ext-framework/core/base/write-settings';
import { TopicWaits, waitAborted } from '@/ext-framework/core/reports/topic-waits';
import type { MachineRun } from '@/ext-framework/core/runs/machine-run';
import type { IdleOptions } from '../../cloud-reports/cloud-frames';
import { CloudReportExt } from '../../cloud-reports/cloud-report-ext';
import { cm420Traits } from '../api/answers';
import type { Cm420Apis } from '../api/requests';
import { type HeadInfo, isHeadTypeTransient, isProcessHeadMissing } from '../heads';
import type { AwaitedTopic } from '../reports/topics';
import { throwIfCanceled } from './cancellation';
import type { Cm420Info, RunningStatus } from './cm420-info';
import { pollSettledHeadType } from './head-probe';
import {
  calibrateVibration,
  type HomingAxis,
  home,
  type Measurement,
  measureDistance,
  moveTo,
  type Position,
  type VibrationType,
} from './motion';
import { refuseBusy } from './order-checks';

const SPEED = 18_000;
const OPERATION = 'operation';

const textOf = (value: unknown) => (typeof value === 'string' ? value : '');

/** An empty answer must not pass for a closed lid. */
function flagIn(answer: unknown, ...fields: string[]): boolean {
  // A record is searched for the named fields, and any other answer is taken as the flag itself,
  // so both { state: true } and a bare true are understood.
  const flags = isRecord(answer) ? fields.map((field) => answer[field]) : [answer];
  // Fields that are missing or not boolean drop out, and one true among the rest wins: { state:
  // false, lidState: true } gives true. With {} nothing is left and the call throws, so the caller
  // records no new state.
  const known = flags.filter((flag) => typeof flag === 'boolean');
  if (known.length === 0) throw new Error(`the machine does not tell its ${fields.at(-1)}`);
  return known.includes(true);
}

/** The machine as such: its settings, its readings and its moves. */
export abstract class Cm420Device extends CloudReportExt<Cm420Info> {
  /**
   * Only narrows the type. A real field could be initialised after the base constructor and
   * overwrite what that had stored.
   */
  declare apis: Cm420Apis | null;
  readonly reports = new TopicWaits<AwaitedTopic, unknown>(this);
  /**
   * Number of the latest head probe. A running probe compares its own number with it to learn that
   * a newer one has begun.
   */
  private headProbes = 0;
  /**
   * Set only while runCancelable runs something, so that other methods can reach the signal
   * without being handed it.
   */
  private operation?: MachineRun;

  override get reportTraits() {
    return cm420Traits;
  }

  override handleDeviceInfo(info: PlainRecord): PlainRecord {
    if (!isRecord(info)) return info;
    // Both are taken out of the rest because they must not be passed on as they came: the
    // machine's own id goes out as machineDeviceId and so leaves deviceId alone.
    const { deviceId, ip, ...known } = info;
    const address = isRecord(ip) ? ip['wlan0-ip'] : ip;
    const firmware = isRecord(info.firmware) ? info.firmware : {};
    // Uses || and not ??, so that an empty version also falls through to the one in the firmware
    // record.
    const version = info.version || firmware.version || firmware.package_version;
    const snCode = info.snCode || info.sn;
    return {
      ...known,
      ...(Boolean(version) && { version }),
      ...(Boolean(snCode) && { snCode }),
      ...(textOf(address) && { ip: address }),
      ...(deviceId !== undefined && { machineDeviceId: deviceId }),
    };
  }

  /** Reads on without anybody waiting for it. */
  runQuietly(name: string, run: () => Promise<unknown>): void {
    // Only a rejected promise is caught here. An error thrown by run before it returns its promise
    // still reaches the caller.
    run().catch((error) => this.logWarn(name, failureText(error)));
  }

  /** What the machine takes is known from then on. */
  private async write(name: keyof Cm420Apis, request: DeviceRequest, known: Cm420Info = {}): Promise<void> {
    // A rejection leaves before the update below, so deviceInfo does not take on a value the
    // machine has refused. The apis must be set by now, as a null fails here.
    await this.apis![name]!(request);
    // Orders without a lasting value, such as weakLaser, pass nothing as known and leave
    // deviceInfo untouched.
    if (Object.keys(known).length) this.updateDeviceInfo(known);
  }

  // Settings.

  setDeviceInfo(info: PlainRecord): Promise<void> {
    return this.write('setDeviceInfo', { data: info }, info);
  }
  setLanguage(language: string): Promise<void> {
    return this.write('setLanguage', { data: { language } }, { language });
  }
  setTemperatureUnit(temperatureUnit: string): Promise<void> {
    return this.write('setTemperatureUnit', { data: { temperatureUnit } }, { temperatureUnit });
  }
  async getConfigs(): Promise<PlainRecord> {
    const answer = await this.apis!.getConfigs!<PlainRecord>();
    // The settings may lie under config or be the answer itself, and no answer at all counts as an
    // empty record.
    const configs = isRecord(answer?.config) ? answer.config : (answer ?? {});
    // Spreading the known settings first keeps those the answer leaves out. The caller gets only
    // what was answered.
    this.updateDeviceInfo({ config: { ...this.deviceInfo.config, ...configs } });
    return configs;
  }
  /** Takes the values themselves, unlike the request of most machines. */
  override setConfigs(kv: PlainRecord): Promise<void> {
    return writeSettings(this, kv);
  }
  override get settingsForm(): SettingsForm {
    // Other values may have been taken meanwhile.
    return { ...plainConfig, shown: (kv) => ({ config: { ...this.deviceInfo.config, ...kv } }) as Cm420Info };
  }
  setFillLight(name: string, brightness: number): Promise<void> {
    return this.write('setFillLight', { params: { name }, data: { brightness } });
  }
  setLaserHeadFan(enable: boolean): Promise<void> {
    return this.write('setLaserHeadFan', { data: { enable } });
  }
  clearCleanTime(setZero = true): Promise<void> {
    return this.write('clearCleanTime', { data: { setZero } });
  }
  clearTouchCleanTime(setZero = true): Promise<void> {
    return this.write('clearTouchCleanTime', { data: { setZero } });
  }
  openCalibrationMode(): Promise<void> {
    return this.write('openCalibrationMode', { data: { enable: true } });
  }
  closeCalibrationMode(): Promise<void> {
    return this.write('closeCalibrationMode', { data: { enable: false } });
  }
  weakLaser(enable: boolean): Promise<void> {
    return this.write('weakLaser', { data: { enable } });
  }
  async clearDeviceData(): Promise<boolean> {
    // Stands outside the try, so a busy machine rejects, while a request that fails resolves to
    // false. Callers have to handle both.
    await this.checkIdle();
    try {
      await this.apis!.clearDeviceData!();
      return true;
    } catch (error) {
      this.logError('clearDeviceData', failureText(error));
      return false;
    }
  }

  // Readings.

  async getWorkingInfo(): Promise<PlainRecord> {
    const workingInfo = (await this.apis!.workingInfo!<PlainRecord>()) ?? {};
    this.updateDeviceInfo({ workingInfo });
    return workingInfo;
  }
  /** How long the present job has run, in seconds. */
  async correctionProcessingTime(): Promise<{ time: number }> {
    const { singleTime } = (await this.apis!.workingInfo!<PlainRecord>()) ?? {};
    // Text and numbers both work: '125' and 125.7 both give 125. A missing value gives NaN, which
    // fails the comparison below just as 0 does, and so ends in the error.
    const time = Number.parseInt(String(singleTime), 10);
    if (time > 0) return { time };
    this.logInfo('correctionProcessingTime: the machine tells none', singleTime);
    throw new Error('the machine does not tell the time of its job');
  }
  async getLidState(): Promise<boolean> {
    const lidState = flagIn(await this.apis!.lidState!(), 'state', 'lidState');
    this.updateDeviceInfo({ lidState });
    return lidState;
  }
  async getPalletState(): Promise<boolean> {
    const palletState = flagIn(await this.apis!.getPalletState!(), 'palletState');
    this.updateDeviceInfo({ palletState });
    return palletState;
  }
  getLaserPosition(): Promise<unknown> {
    return this.apis!.getLaserPosition!();
  }
  /** Null when the machine has none. */
  async getCameraCalibrationParams(name: string): Promise<PlainRecord | null> {
    const answer = await this.apis!.getCameraCalibrationParams!<{ value?: unknown }>({ params: { name } });
    const value = answer?.value;
    // The value may be a record already or JSON text. Text that can't be parsed gives null, the
    // same as no value.
    if (typeof value !== 'string') return isRecord(value) ? value : null;
    try {
      return JSON.parse(value);
    } catch {
      return null;
    }
  }

  // The head.

  async getLaserHeadInfo(): Promise<HeadInfo> {
    // An empty answer becomes {}, so the native side is told of a head with empty fields and not
    // of the one before.
    const laserHeadInfo = (await this.apis!.getLaserHeadInfo!<HeadInfo>()) ?? {};
    this.updateDeviceInfo({ laserHeadInfo });
    this.reportLaserHeadInfo(laserHeadInfo);
    return laserHeadInfo;
  }
  /** For what depends on the head: asks again when its answer got lost, or came before the machine knew the head. */
  async recallHead(): Promise<void> {
    // A head whose type is already settled costs no request. When the request fails, this still
    // resolves and the caller goes on with the head as known.
    if (!isHeadTypeTransient(this.deviceInfo.laserHeadInfo?.type)) return;
    await this.getLaserHeadInfo().catch((error) => this.logWarn('recallHead', failureText(error)));
  }
  /** The native side draws the work area by it. */
  reportLaserHeadInfo({ type, manufacture, sn }: HeadInfo): void {
    const { instanceId } = this;
    const head = { type: textOf(type), manufacture: textOf(manufacture), sn: textOf(sn) };
    this.emitExtMsg('ext:cm420:laserHeadInfo', { instanceId, ...head });
  }
  async reportProcessHeadMissingIfAbsent(): Promise<void> {
    // Asks the machine afresh, which also reports the head, so the message below follows the one
    // with the head info.
    const { type } = await this.getLaserHeadInfo();
    if (isProcessHeadMissing(type)) {
      this.emitExtMsg('ext:cm420:processHeadMissing', { instanceId: this.instanceId });
    }
  }
  ensureSettledLaserHeadInfo(): ReturnType<typeof pollSettledHeadType> {
    // Taking the next number makes isSuperseded true for a probe that is still running, so of two
    // overlapping probes only the newer counts as current.
    const probe = ++this.headProbes;
    return pollSettledHeadType({
      readHeadType: async () => {
        const head = (await this.apis!.getLaserHeadInfo!<HeadInfo>()) ?? {};
        // Each reading goes to the native side while the head is still settling. This callback
        // does not write it to deviceInfo.
        this.reportLaserHeadInfo(head);
        return head.type;
      },
      sleep,
      isSuperseded: () => probe !== this.headProbes,
      log: (...values) => this.logInfo(...values),
      logError: (...values) => this.logError(...values),
    });
  }

  // Moves. Each ends with the machine's report.

  startMeasureDistance(): Promise<void> {
    return this.write('openMeasureDistanceMode', { data: { enable: true } });
  }
  stopMeasureDistance(): Promise<void> {
    return this.write('closeMeasureDistanceMode', { data: { enable: false } });
  }
  /**
   * The default is evaluated at the call, so it is the signal of the operation running at that
   * moment, or undefined without one.
   */
  doMeasureDistance(signal = this.operation?.signal): Promise<Measurement> {
    return measureDistance(this, signal);
  }
  gotoPosition(coor: Position, speed = SPEED): Promise<unknown> {
    return moveTo(this, coor, speed);
  }
  homeLaserHead(axis: HomingAxis = 'ALL'): Promise<unknown> {
    return home(this, axis);
  }
  startCalibrationVibration(type: VibrationType): Promise<unknown> {
    return calibrateVibration(this, type);
  }
  stopCalibrationVibration(type: VibrationType): Promise<void> {
    return this.write('stopCalibrationVibration', { data: { action: 'stop', type } });
  }
  startGyroCalibration(): Promise<void> {
    return this.write('startGyroCalibration', {});
  }

  /** Fails while the machine does something. One that does not tell keeps nobody from anything. */
  async checkIdle(options: IdleOptions = {}): Promise<void> {
    // While it gets new firmware, the machine calls itself idle.
    if (this.firmware.lock.isHeld && !options.allowUpgrading) refuseBusy(this);
    let running: RunningStatus | undefined;
    try {
      running = await this.apis!.getRunningStatus!<RunningStatus>();
    } catch (error) {
      this.logWarn('checkIdle skipped', failureText(error));
      // Without an answer the check ends here and the order may go ahead.
      return;
    }
    const { state, motion_status: isMoving, homing_status: isHoming } = running ?? {};
    const { status } = this.deviceInfo;
    // Changes the known status object in place, and only if there is one and the machine named a
    // state.
    if (state && status) status.workStatus = state;
    // Movement and homing count on their own: { state: 'Idle', motion_status: true } is refused
    // although the state alone would be free.
    if (!isMoving && !isHoming && this.isFreeIn(state, options)) return;
    // Has to come before refuseBusy, which ends the method by throwing.
    this.onBusy(state);
    refuseBusy(this);
  }

  /** What keeps the machine may have no end of its own. */
  protected onBusy(_state?: string): void {}

  // What the user can end. A new one ends the one before.

  async runCancelable<T>(run: (signal: AbortSignal) => Promise<T>): Promise<T> {
    const operation = this.runs.begin(OPERATION, { second: 'ends' });
    this.operation = operation;
    try {
      return await run(operation.signal);
    } finally {
      // A newer operation may have taken the field already. Clearing it without this comparison
      // would cut the newer one off from its signal.
      if (this.operation === operation) this.operation = undefined;
      // Awaited even when run has failed, so the caller hears of the outcome only after the
      // operation has ended.
      await operation.end();
    }
  }
  cancelActiveOperation(): void {
    this.runs.cancel(waitAborted(OPERATION), OPERATION);
  }
  throwIfOperationCanceled(): void {
    throwIfCanceled(this.operation?.signal);
  }
}
