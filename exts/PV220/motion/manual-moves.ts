import { LINK_LOST_KEY } from '../calibration/failures';
import { assertAwake } from '../checks/sleeping';
import { isLidOpen } from '../checks/supplies';
import { watchForLapse } from '../queue/start-obstacles';
import { readAccessories, renewAccessories } from '../state/accessory-reports';
import type { MotionResult, UvPrinter } from '../uv-printer';
import type { DeviceControl, Direction } from './device-control';
import type { Axis } from './motion-error';

type MovedPrinter = Parameters<typeof assertAwake>[0] &
  Parameters<typeof isLidOpen>[0] &
  Parameters<typeof readAccessories>[0] &
  Pick<UvPrinter, 'resolveActionBlockReason' | 'formatMsg' | 'logInfo' | 'runs' | 'height'>;

export interface AxisMove {
  axis: Axis;
  dir: Direction;
}

export interface StepMove extends AxisMove {
  /** In mm. */
  distance?: number;
}

/** Moves that the user orders on the native screens. A move that was ordered before a stop doesn't begin after it. */
export class ManualMoves {
  constructor(
    private readonly ext: MovedPrinter,
    private readonly control: DeviceControl,
  ) {}

  /** A printer that can't move refuses with an answer, as the screens show it beside their buttons. */
  private async move(name: string, order: () => Promise<MotionResult>, axis?: Axis): Promise<MotionResult> {
    const { ext, control } = this;
    const { stops } = control;
    // When the phone wakes, or the printer is switched on again, somebody may have a hand in the printer.
    const watch = watchForLapse(ext, () => {
      control.stops++;
    });
    try {
      await assertAwake(ext);
      const looking = axis === 'y' && this.lookForRotary();
      const reason = this.findBusyReason() ?? (await this.findOpenLid());
      await looking;
      const isLost = watch.find() === LINK_LOST_KEY;
      // The user has lifted his finger before the printer was ready.
      if (stops !== control.stops)
        return { success: false, ...(isLost && { reason: ext.formatMsg(LINK_LOST_KEY) }) };
      if (reason) {
        ext.logInfo(`[pv220] ${name} blocked`, reason);
        return { success: false, reason };
      }
      // The plate may come out of the printer, where something else can be put on it without opening a lid.
      if (axis !== 'x' && axis !== 'z') ext.height.forget();
      return await order();
    } finally {
      watch.end();
    }
  }

  /** Between two steps of a cleaning the printer looks idle, but relies on the place of its head. */
  private findBusyReason(): string | null {
    const { ext } = this;
    // The lid of a disconnected printer isn't known, and would be named as the reason.
    if (ext.isDeviceDisconnected()) return ext.formatMsg(LINK_LOST_KEY);
    const wait = () => (ext.runs.isUnderWay() ? ext.formatMsg('device.pv220.task_running_wait') : null);
    return ext.resolveActionBlockReason('movePrintHead') ?? wait();
  }

  private async findOpenLid(): Promise<string | undefined> {
    const { ext } = this;
    return (await isLidOpen(ext)) ? ext.formatMsg('device.pv220.close_lid_before_move') : undefined;
  }

  /** The rotary attachment is in the way of the plate's carriage, and may have been put in while the phone slept. */
  private async lookForRotary(): Promise<void> {
    if (!(await readAccessories(this.ext))) void renewAccessories(this.ext);
  }

  step({ axis, dir, distance }: StepMove): Promise<MotionResult> {
    return this.move('stepMove', () => this.control.stepMove(axis, dir, distance), axis);
  }
  /** Moves until a stop, or to the end of the axis. */
  start({ axis, dir }: AxisMove): Promise<MotionResult> {
    return this.move('startMove', () => this.control.startMoveToBoundary(axis, dir), axis);
  }
  home(axis: Axis): Promise<MotionResult> {
    return this.move('homeAxis', () => this.control.homeAxis(axis));
  }
  homeAll(): Promise<MotionResult> {
    return this.move('homeAll', () => this.control.homeAllAxes());
  }
}
