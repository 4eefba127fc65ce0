import { isRecord, type PlainRecord } from '@/common/records';
import { startLimit } from '@/common/timing';
import { LateWork } from '@/ext-framework/core/runs/late-work';
import { StoppableOrders } from '@/ext-framework/core/runs/stoppable-orders';
import { tellUntilAnswered } from '@/ext-framework/core/runs/tell-until-answered';
import { askByEveryRoad, settleCopies } from '@/ext-framework/processing/delivery/roads';
import { readSwitch } from '../checks/developer-switches';
import { type DoorStatus, type Peripherals, readDoors } from '../checks/peripherals';
import { COOLING_MAX_DURATION_SEC } from '../model/limits';
import { MANUAL_STOP_REASON } from '../model/open-constants';
import { HeadHeat } from './head-heat';
import { headReading, readTemperature } from './head-readings';

/** What must be open so that the warm air gets out, with the key of its name. */
const COOLING_PARTS = [
  ['front', 'device.pv220.front_door'],
  ['rear', 'device.pv220.rear_door'],
  ['lid', 'device.pv220.top_lid'],
] as const;

/** How long after its longest time a cooling may still be reported. */
const REPORT_MS = 10_000;

function longestCooling(): number {
  const seconds = Number(readSwitch('HEAD_COOLING_MAX_DURATION_SEC') || Number.NaN);
  return Number.isFinite(seconds) && seconds > 0 ? seconds : COOLING_MAX_DURATION_SEC;
}

/** Has the printer cool its heads, with all its doors open. */
export class HeadCooling extends HeadHeat {
  private readonly orders = new StoppableOrders(
    // The printer doesn't report that a cooling has begun.
    new LateWork(() => undefined),
  );
  private stoppingCooling = false;
  private endLimit = () => {};
  /** The printer may still be cooling from before the link was lost or the app was closed. */
  protected mayStillCool = true;

  async refreshDoorStatus(): Promise<DoorStatus> {
    try {
      const answer = await this.ext.apis!.getPeripheralStatus<Peripherals | undefined>();
      if (answer) {
        this.doors = readDoors(answer);
        this.doorsStaleForDialog = false;
        this.pushState('doors');
      }
    } catch (error) {
      this.log.write('doors.failed', error);
    }
    return this.doors;
  }

  async startCooling(): Promise<{ ok: boolean; missingParts?: string[] }> {
    const isStopped = this.orders.watchCancel();
    const doors = await this.refreshDoorStatus();
    const closed = COOLING_PARTS.filter(([part]) => doors[part] !== true);
    // Another phone may have continued its print meanwhile, or clean the heads. Then the user must not be told to open the
    // printer.
    if (closed.length && (this.task.isRunning || this.ext.isMoving)) return { ok: false };
    if (closed.length) {
      const missingParts = closed.map(([, key]) => this.ext.formatMsg(key) || key);
      this.log.write('startCooling.blocked', { missingParts });
      return { ok: false, missingParts };
    }
    // A copy of an earlier stop may still be on its way, and would end this cooling.
    await settleCopies(this.ext, { isPatient: true });
    if (isStopped()) return { ok: false };
    const { target } = this;
    const seconds = longestCooling();
    const data = { ...(target !== null && { target_temp: target }), max_duration_s: seconds };
    try {
      await this.orders.send(() => this.ext.apis!.startHeadCooling({ data }));
    } catch (error) {
      // Perhaps only the answer was lost. The next print would have to wait until such a cooling has ended.
      this.mayStillCool = true;
      this.log.write('startCooling.failed', error);
      return { ok: false };
    }
    this.cooling = true;
    this.mayStillCool = false;
    this.endLimit();
    this.endLimit = startLimit(seconds * 1000 + REPORT_MS, () => this.endUnreported());
    this.pushState('startCooling');
    return { ok: true };
  }

  /** A printer that was without power for a moment has forgotten its cooling, and never reports the end. */
  private endUnreported(): void {
    if (!this.cooling) return;
    this.cooling = false;
    this.pushState('coolingUnreported');
  }

  async stopCooling(): Promise<{ ok: boolean }> {
    const { endLimit } = this;
    const tell = () => askByEveryRoad(this.ext, 'stopHeadCooling', { data: {} });
    // Another cooling that has begun meanwhile has its own limit, and must not be stopped.
    const isSame = () => endLimit === this.endLimit;
    try {
      await this.orders.cancel(() => tellUntilAnswered(tell, isSame));
    } catch (error) {
      this.log.write('stopCooling.failed', error);
      return { ok: false };
    }
    this.cooling = false;
    this.mayStillCool = false;
    this.pushState('stopCooling');
    return { ok: true };
  }

  /** To be called before a print, and before one is continued. */
  async ensureCoolingStopped(reason: string): Promise<void> {
    if (!(this.cooling || this.mayStillCool) || this.stoppingCooling) return;
    this.stoppingCooling = true;
    this.log.write('ensureCoolingStopped', { reason });
    const { ok } = await this.stopCooling();
    if (!ok) this.log.write('!ensureCoolingStopped.failed', { reason });
    this.stoppingCooling = false;
  }

  onCoolingResult(push: PlainRecord): void {
    const { deviceInfo } = this.ext;
    const result = isRecord(push.info) ? push.info : push;
    const { cooling: isOwn } = this;
    this.cooling = false;
    this.mayStillCool = false;
    const heads = [result.temp1, result.temp2].flatMap((temp, at) =>
      typeof temp === 'number' ? headReading(deviceInfo, at + 1, temp) : [],
    );
    if (heads.length) this.heads = heads;
    this.log.write('coolingResult', result);
    this.pushState('coolingResult');

    const reason = String(result.reason ?? '');
    if (!isOwn) {
      const note = '本端没发起过散热（别的客户端操作的 / 本端已手动停 / 断连重来），不弹散热结果弹窗';
      this.log.write('coolingResult.foreign', { note });
      return;
    }
    if (reason === MANUAL_STOP_REASON) {
      const note = '手动停止散热，不弹结果弹窗（原生认不出该 reason 会误报「散热未完成」）';
      this.log.write('coolingResult.manualStop', { note });
      return;
    }
    this.ext.emitExtMsg('ext:headTemp:coolingResult', {
      reason,
      snCode: String(deviceInfo.snCode ?? ''),
      targetTempC: readTemperature(result.target_temp),
      durationMs: Number(result.duration_ms ?? 0) || 0,
      heads: this.heads,
    });
  }
}
