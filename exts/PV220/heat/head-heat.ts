/*
 * Holds what is known about the heat of the heads and derives from it the phase, the target
 * temperature and whether a paused job may go on. Subclasses change the protected fields after an
 * alarm, a poll, a cooling or a lost link and then push a state. The getters compute from those
 * fields on each access, and nothing here asks the printer. A raised alarm alone doesn't hold back
 * a job: cooler heads or a free quota still let it continue, unless the heads are being cleaned.
 */
import { hasPassed } from '@/common/timing';
import { type DoorStatus, unknownDoors } from '../checks/peripherals';
import { COOLING_MARGIN, COOLING_MAX_DURATION_SEC, OVERHEAT_ALARM_CODE } from '../model/limits';
import type { UvPrinter } from '../uv-printer';
import { OverheatContinueQuota } from './continue-quota';
import type { HeadTempReading } from './head-readings';
import { type HeadTempPhase, type HeadTempState, signatureOf } from './head-temp-state';
import { HeatLog } from './heat-log';

/**
 * A subclass that needs another member of the printer has to name it here first.
 */
type HeatedPrinter = Pick<
  UvPrinter,
  | 'apis'
  | 'config'
  | 'connector'
  | 'device'
  | 'deviceInfo'
  | 'emit'
  | 'reactiveData'
  | 'pauseProcessing'
  | 'processManager'
  | 'formatMsg'
  | 'emitExtMsg'
  | 'isMoving'
  | 'logInfo'
>;

/** What is known of the heat of a printer's heads, and what follows from it for its job. */
export class HeadHeat {
  protected overheatActive = false;
  /** Whether this app has begun a cooling. */
  protected cooling = false;
  /**
   * Stands in for a threshold that the device info lacks; null until an alarm has named one.
   */
  protected lastAlarmThreshold: number | null = null;
  protected alarmSeq = 0;
  private readings: HeadTempReading[] = [];
  /** By head, its last known temperature, and until when that was reported. */
  private readonly lastTold = new Map<number, { tempC: number; until: number }>();
  protected doors: DoorStatus = unknownDoors;
  /** After an alarm the doors count as unknown until they are read. */
  protected doorsStaleForDialog = false;
  protected readonly log: HeatLog;
  protected readonly quota: OverheatContinueQuota;
  private generation = 0;
  private lastSignature?: string;

  constructor(protected readonly ext: HeatedPrinter) {
    this.log = new HeatLog(ext);
    // The serial number goes in as a function, so that the quota's key follows the device info
    // when that changes later.
    this.quota = new OverheatContinueQuota(this.log.write, () => ext.deviceInfo.snCode);
  }

  protected get heads(): HeadTempReading[] {
    return this.readings;
  }
  protected set heads(heads: HeadTempReading[]) {
    // Must run before the replacement. A null doesn't overwrite: after 50, null, null the map
    // still holds 50 with the time at which the first null came, so its age isn't renewed.
    for (const { road, tempC } of this.readings) {
      if (tempC !== null) this.lastTold.set(road, { tempC, until: Date.now() });
    }
    this.readings = heads;
  }

  protected get threshold(): number | null {
    const { printHeadOverheatThreshold: told } = this.ext.deviceInfo;
    return typeof told === 'number' && Number.isFinite(told) ? told : this.lastAlarmThreshold;
  }
  protected get target(): number | null {
    return this.threshold === null ? null : this.threshold - COOLING_MARGIN;
  }
  protected get temperatures(): number[] {
    return this.heads.flatMap(({ tempC }) => tempC ?? []);
  }
  /**
   * Not the opposite of isHot: without a threshold, or with no readable head, both are false. A
   * single head without a reading falls back on its recent temperature.
   */
  protected get isCooledDown(): boolean {
    const { threshold, temperatures, heads } = this;
    if (threshold === null || temperatures.length === 0) return false;
    return heads.every(({ road, tempC }) => (tempC ?? this.recentTemp(road)) < threshold);
  }
  /**
   * A hot head that can't be read any more counts as hot for as long as it may take to cool. Its sensor may be broken for
   * good.
   */
  private recentTemp(road: number): number {
    // A head that was never read, or last read too long ago, gives minus infinity and so can't
    // hold back the job.
    const last = this.lastTold.get(road);
    const isRecent = last && !hasPassed(COOLING_MAX_DURATION_SEC * 1000, last.until);
    return isRecent ? last.tempC : Number.NEGATIVE_INFINITY;
  }
  protected get isHot(): boolean {
    const { threshold } = this;
    // The threshold itself is already hot: with 45, a head at 45 counts and one at 44.9 doesn't.
    return threshold !== null && this.temperatures.some((temp) => temp >= threshold);
  }
  protected get isCleaning(): boolean {
    return this.ext.deviceInfo.currentStatus === 'CLEAN';
  }
  protected get task(): { id: string; isRunning: boolean } {
    const { processingTaskDetail } = this.ext.reactiveData;
    const { id, currentStatus } = (processingTaskDetail ?? {}) as { id?: string; currentStatus?: string };
    return { id: id ?? '', isRunning: currentStatus === 'START_PROCESS' };
  }

  /** The temperature from which on no print begins. */
  getOverheatThresholdForCheck(): number | null {
    return this.threshold;
  }

  private derivePhase(): HeadTempPhase {
    if (this.cooling) return 'cooling';
    if (!this.overheatActive) return 'none';
    const { id, isRunning: taskRunning } = this.task;
    const { isCleaning: cleaning, isCooledDown: cooled, temperatures: temps, threshold, quota } = this;
    // A raised alarm isn't enough: a running job, a cleaning or heads below the threshold all give
    // 'none'.
    if (id && !taskRunning && !cleaning && !cooled) return 'highTempPaused';
    this.log.onChange('phase.notPaused', {
      ...{ overheatActive: true, quotaSpent: id !== '' && !quota.hasQuota(id), hasRunningTask: id !== '' },
      ...{ taskRunning, cleaning, cooled, quota: quota.debugSnapshot(), temps, threshold },
    });
    return 'none';
  }

  protected isContinueAllowed(): boolean {
    const [isAllowed, why] = this.decideContinue();
    this.log.onChange('continueAllowed.decide', { why });
    return isAllowed;
  }

  /**
   * The order counts: a cleaning refuses even without an alarm, and cooler heads are checked
   * before the quota, so a job whose quota is spent may still go on at 44.9 with a threshold of
   * 45.
   */
  private decideContinue(): [isAllowed: boolean, why: string] {
    if (this.isCleaning) return [false, 'cleaning'];
    if (!this.overheatActive) return [true, 'noActiveOverheat'];
    if (this.isCooledDown) return [true, 'temperatureRecovered'];
    return [this.quota.hasQuota(this.task.id), 'quota'];
  }

  /** Never asks the printer, as screens call this whenever they are drawn. */
  getState(): HeadTempState {
    const { threshold, task } = this;
    const { snCode = '', id, deviceId = '' } = this.ext.deviceInfo as Record<string, unknown>;
    const phase = this.derivePhase();
    // Also used while the phase is 'none', so `screen` alone doesn't tell that a head is hot.
    const highTemp = task.id ? 'highTemp' : 'highTempIdle';
    return {
      snCode: String(snCode),
      deviceId: String(id ?? deviceId),
      generation: this.generation,
      alarmSeq: this.alarmSeq,
      supported: threshold !== null,
      phase,
      screen: phase === 'cooling' ? 'cooling' : highTemp,
      source: 'alarm',
      hasRunningTask: task.id !== '',
      continueAllowed: this.isContinueAllowed(),
      ...(this.overheatActive && { alarmCode: OVERHEAT_ALARM_CODE }),
      heads: this.heads,
      thresholdC: threshold,
      targetTempC: this.target,
      doorStatus: this.doorsStaleForDialog ? unknownDoors : this.doors,
    };
  }

  protected pushState(reason: string): void {
    // Raised before the state is built, so that each pushed state carries a number of its own.
    this.generation++;
    const state = this.getState();
    this.lastSignature = signatureOf(state);
    this.log.write('pushState', { reason, generation: state.generation, phase: state.phase });
    this.ext.emitExtMsg('ext:headTemp:state', state);
  }

  protected pushStateIfChanged(reason: string): void {
    if (signatureOf(this.getState()) !== this.lastSignature) this.pushState(reason);
  }
}
