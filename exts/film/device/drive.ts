import { failureText } from '@/common/failure-text';
import { hasPassed } from '@/common/timing';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { isNotTaken } from '@/ext-framework/core/errors/order-failures';
import { warnNotStopped } from '@/ext-framework/core/messages/native-warning';
import { type Borrowed, borrowed } from '@/ext-framework/core/runs/borrowed';
import { LateWork } from '@/ext-framework/core/runs/late-work';
import { HELD_BACK_MS } from '@/ext-framework/core/runs/lent-states';
import type { MachineRun } from '@/ext-framework/core/runs/machine-run';
import { StoppableOrders } from '@/ext-framework/core/runs/stoppable-orders';
import { tellUntilNextOrder } from '@/ext-framework/core/runs/tell-until-answered';
import { askByEveryRoad, settleCopies } from '@/ext-framework/processing/delivery/roads';
import { busyStatesOf, type FilmInfo, hasFilmInWork, isPrinting } from '../film-info';
import type { FilmPrinter } from '../film-printer';
import { isResting } from './availability';

/** By then, a printer that feeds film has reported it. */
const TOLD_MS = 5000;

/** The kind of the runs. */
export const DRIVE = 'drive';

type Speed = Record<string, unknown> & { value: number };

/**
 * A speed of 0 is a stop. It goes out on all connections, as one of them may be dead. It must not arrive late, when a print
 * has begun: that would hold the film in the roaster.
 */
async function setSpeed(ext: FilmPrinter, name: 'motionAlwaysGo' | 'powderLoop', data: Speed): Promise<void> {
  const stop = () => askByEveryRoad(ext, name, { data });
  if (data.value) await ext.apis![name]({ data });
  else await tellUntilNextOrder(ext, stop, () => !isAtPrint(ext));
}

const isFedByHand = (info: FilmInfo) => busyStatesOf(info).includes('BUSY_ROASTER_FEED_EJECT');

/**
 * A print moves film and powder by itself, so a late stop for an earlier feed would hold its film in the heat. If the print
 * still waits because film is fed by hand, the stop is needed.
 */
export const isAtPrint = ({ deviceInfo }: Pick<FilmPrinter, 'deviceInfo'>) =>
  hasFilmInWork(deviceInfo) && !isFedByHand(deviceInfo);

/** Whether a stop would halt a print. For users who let go of a button that has moved nothing. */
export const wouldHoldPrint = (ext: FilmPrinter) =>
  isAtPrint(ext) || (isResting(ext) && !isFedByHand(ext.deviceInfo));

const isBusyWith = (ext: Pick<FilmPrinter, 'deviceInfo'>, ...states: string[]) =>
  !isAtPrint(ext) && busyStatesOf(ext.deviceInfo).some((state) => states.includes(state));

/** Stops work again that begins late, after its stop. The printer shows such work by one of these busy states. */
export const lateWork = (ext: Pick<FilmPrinter, 'deviceInfo' | 'turns'>, ...states: string[]): LateWork =>
  new LateWork(() => isBusyWith(ext, ...states), { countOrders: () => ext.turns.count, hasSteps: true });

/**
 * The same for motion that goes on until it is stopped. The printer may then move the head home, shown by `others`, which
 * nobody stops.
 */
export const lateMotion = (ext: FilmPrinter, state: string, ...others: string[]): LateWork =>
  new LateWork(() => isBusyWith(ext, state, ...others), {
    countOrders: () => ext.turns.count,
    rest: {
      // No warning for a printer that was left, as its state is unknown, nor when a print may be what moves the film.
      isMissing: () =>
        !ext.isDeviceDisconnected() && !hasFilmInWork(ext.deviceInfo) && isBusyWith(ext, state),
      warn: () => warnNotStopped(ext),
    },
  });

/** The same for powder, which the printer doesn't report. */
export const latePowder = (ext: FilmPrinter): LateWork =>
  new LateWork(() => (isAtPrint(ext) ? false : undefined), { countOrders: () => ext.turns.count });

/** How fast film goes through the roaster. */
export const filmFeed = (ext: FilmPrinter) =>
  borrowed<number>({
    name: 'filmFeed',
    isDangerous: true,
    former: () => 0,
    isNeeded: () => isAtPrint(ext),
    write: (value) => setSpeed(ext, 'motionAlwaysGo', { axis: 'film', dir: 1, value }),
  });

export const powderFlow = (ext: FilmPrinter, type = 'loop') =>
  borrowed<number>({
    name: `powder ${type}`,
    isDangerous: true,
    former: () => 0,
    isNeeded: () => isAtPrint(ext),
    write: (value) => setSpeed(ext, 'powderLoop', { action: 'set_speed', type, value }),
  });

/**
 * Film or powder that a printer moves until it is told to stop. It is also stopped when the user leaves the printer or the
 * connection is lost.
 */
export class Drive {
  private readonly orders: StoppableOrders;
  private run?: MachineRun;
  private startedAt = 0;
  /** The printer has not taken the last start. */
  private wasRefused = false;
  /**
   * When a start was last left unanswered, or a stop was last still due. After a gap in the network such a start may arrive
   * long after a confirmed stop.
   */
  private owedSince = Number.NEGATIVE_INFINITY;

  constructor(
    private readonly ext: FilmPrinter,
    private readonly speed: Borrowed<number>,
    private readonly late: LateWork,
  ) {
    this.orders = new StoppableOrders(late);
  }

  async start(speed: number): Promise<void> {
    const isFirst = !this.run;
    const leave = async () => {
      const left = this.run;
      this.run = undefined;
      // The print has taken over the film by now, else the printer would report the feed. So the stop has to wait until the
      // print is over.
      const isTakenOver = isAtPrint(this.ext) && hasPassed(TOLD_MS, this.startedAt);
      if (!isTakenOver) {
        this.late.noteStop(() => this.speed.write(0));
        return left?.giveBack(this.speed.name);
      }
      left?.owe(this.speed.name);
      void this.ext.runs.settle();
    };
    if (isFirst) {
      this.wasRefused = true;
      // A working printer would refuse it, but one that rests between two steps would not: then the stop, when the user lets
      // go of the button, would halt the film of the print.
      if (isPrinting(this.ext.deviceInfo) || isResting(this.ext)) raiseCommonError(CommonError.BUSY);
      this.startedAt = Date.now();
      if (this.ext.runs.owes(this.speed.name)) this.owedSince = this.startedAt;
    }
    this.run ??= this.ext.runs.begin(DRIVE, { second: 'beside', stop: leave, does: 'feed' });
    const { run } = this;
    const isStopped = this.orders.watchCancel();
    try {
      await settleCopies(this.ext);
      if (isStopped()) return;
      await this.orders.send(() => run.borrow(this.speed, speed, () => !isStopped()));
      this.wasRefused = false;
    } catch (error) {
      this.wasRefused &&= isNotTaken(error);
      if (!isNotTaken(error)) this.owedSince = Date.now();
      // If the printer refuses another speed, it goes on at the one before.
      if (isFirst || !isNotTaken(error)) this.end(isNotTaken(error), run);
      throw error;
    }
  }

  /** A stop that fails is repeated. */
  async stop(): Promise<void> {
    const { run, speed, startedAt } = this;
    // A user who lets go of a button that has moved nothing doesn't want to stop the film of a print.
    if (!run && this.wasRefused && wouldHoldPrint(this.ext)) return;
    this.run = undefined;
    let isAtRest = false;
    try {
      await this.orders.cancel(() => speed.write(0));
      // The user may have started it again meanwhile.
      isAtRest = !this.run && this.startedAt === startedAt;
    } finally {
      this.end(isAtRest, run);
    }
  }

  private end(isAtRest: boolean, run?: MachineRun): void {
    const { speed, ext } = this;
    if (run === this.run) this.run = undefined;
    if (isAtRest && hasPassed(HELD_BACK_MS, this.owedSince)) run?.keep(speed.name);
    else if (isAtRest) {
      // A late start may still arrive, so the stop is repeated until that is impossible.
      run?.owe(speed.name);
      void ext.runs.settle();
    }
    run?.end().catch((error) => ext.logError(speed.name, 'goes on', failureText(error)));
  }
}
