import { headTypeOf } from '../checks/checked-printer';
import { assertAwake } from '../checks/sleeping';
import { isLidOpen } from '../checks/supplies';
import type { DeviceControl, Direction, Position } from '../motion/device-control';
import type { Axis } from '../motion/motion-error';
import type { MotionResult } from '../uv-printer';
import { PrinterJobs } from './printer-jobs';

/** How the native screens move the head and warm it up. */
export abstract class PrinterMotion extends PrinterJobs {
  abstract readonly deviceControl: DeviceControl;

  /** A printer that can't move refuses with an answer, as the screens show it beside their buttons. */
  private async move(name: string, order: () => Promise<MotionResult>): Promise<MotionResult> {
    const { stops } = this.deviceControl;
    await assertAwake(this);
    const reason = this.resolveActionBlockReason('movePrintHead') ?? (await this.findOpenLid());
    // The finger was gone before the printer was ready.
    if (stops !== this.deviceControl.stops) return { success: false };
    if (!reason) return order();
    this.logInfo(`[pv220] ${name} blocked`, reason);
    return { success: false, reason };
  }

  private async findOpenLid(): Promise<string | undefined> {
    return (await isLidOpen(this)) ? this.formatMsg('device.pv220.close_lid_before_move') : undefined;
  }

  deviceCtrlStepMove({ axis, dir, distance }: { axis: Axis; dir: Direction; distance?: number }) {
    return this.move('stepMove', () => this.deviceControl.stepMove(axis, dir, distance));
  }
  deviceCtrlStartMove({ axis, dir }: { axis: Axis; dir: Direction }) {
    return this.move('startMove', () => this.deviceControl.startMoveToBoundary(axis, dir));
  }
  deviceCtrlHomeAxis({ axis }: { axis: Axis }) {
    return this.move('homeAxis', () => this.deviceControl.homeAxis(axis));
  }
  deviceCtrlHomeAll() {
    return this.move('homeAll', () => this.deviceControl.homeAllAxes());
  }
  /** Nothing stands before a stop. */
  deviceCtrlStopMove(): Promise<MotionResult> {
    return this.deviceControl.stopMotion();
  }
  deviceCtrlGetPosition(): Promise<Position | null> {
    return this.deviceControl.getAxisPosition();
  }

  /** Without a head type those of the prepared print are warmed up. */
  startHeating(headType?: number, targetTemp?: number): Promise<void> {
    return this.deviceControl.startHeating(headType ?? headTypeOf(this), targetTemp);
  }
  stopHeating(): Promise<void> {
    return this.deviceControl.stopHeating();
  }
}
