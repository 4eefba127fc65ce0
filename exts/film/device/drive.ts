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

/** After that a printer has told that it feeds film. */
const TOLD_MS = 5000;

/** The kind of the runs. */
export const DRIVE = 'drive';

type Speed = Record<string, unknown> & { value: number };

/** No speed is a stop, which must not wait for a line that is dead. One that is late would hold the film in the roaster. */
async function setSpeed(ext: FilmPrinter, name: 'motionAlwaysGo' | 'powderLoop', data: Speed): Promise<void> {
  const stop = () => askByEveryRoad(ext, name, { data });
  if (data.value) await ext.apis![name]({ data });
  else await tellUntilNextOrder(ext, stop, () => !isAtPrint(ext));
}

const isFedByHand = (info: FilmInfo) => busyStatesOf(info).includes('BUSY_ROASTER_FEED_EJECT');

/**
 * A print moves film and powder by itself: a stop from before would hold its film in the heat. One that waits because film
 * is fed still needs that stop.
 */
export const isAtPrint = ({ deviceInfo }: Pick<FilmPrinter, 'deviceInfo'>) =>
  hasFilmInWork(deviceInfo) && !isFedByHand(deviceInfo);

/** For a finger that has moved nothing. */
export const wouldHoldPrint = (ext: FilmPrinter) =>
  isAtPrint(ext) || (isResting(ext) && !isFedByHand(ext.deviceInfo));

const isBusyWith = (ext: Pick<FilmPrinter, 'deviceInfo'>, ...states: string[]) =>
  !isAtPrint(ext) && busyStatesOf(ext.deviceInfo).some((state) => states.includes(state));

/** What has the printer busy with one of these. */
export const lateWork = (ext: Pick<FilmPrinter, 'deviceInfo' | 'turns'>, ...states: string[]): LateWork =>
  new LateWork(() => isBusyWith(ext, ...states), { countOrders: () => ext.turns.count, hasSteps: true });

/** The same for what goes on until it is stopped. On its way home, which may follow, nobody stops the head. */
export const lateMotion = (ext: FilmPrinter, state: string, ...others: string[]): LateWork =>
  new LateWork(() => isBusyWith(ext, state, ...others), {
    countOrders: () => ext.turns.count,
    rest: {
      // Of one that was left nobody knows, and a print may be what moves its film by now.
      isMissing: () =>
        !ext.isDeviceDisconnected() && !hasFilmInWork(ext.deviceInfo) && isBusyWith(ext, state),
      warn: () => warnNotStopped(ext),
    },
  });

/** The same for powder, of which it tells nothing. */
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

/** What a printer moves until it is told to stop. It also comes to rest when the app leaves it or is lost. */
export class Drive {
  private readonly orders: StoppableOrders;
  private run?: MachineRun;
  private startedAt = 0;
  /** The printer has not taken the last start. */
  private wasRefused = false;
  /**
   * When the printer was last seen to be owed a stop, or has not answered a start: a gap of the network may bring that long
   * behind a confirmed stop.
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
      // The print has it by now, else the printer would tell of the feed. It is stopped behind that.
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
      // The printer would refuse it, unless it rests, and the finger that lifts meanwhile stop the film of the print.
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
      // A printer that refuses another speed keeps to the one before.
      if (isFirst || !isNotTaken(error)) this.end(isNotTaken(error), run);
      throw error;
    }
  }

  /** One that fails is repeated. */
  async stop(): Promise<void> {
    const { run, speed, startedAt } = this;
    // Whoever lets go of a button that has done nothing does not mean the film of a print.
    if (!run && this.wasRefused && wouldHoldPrint(this.ext)) return;
    this.run = undefined;
    let isAtRest = false;
    try {
      await this.orders.cancel(() => speed.write(0));
      // It may have been started anew meanwhile.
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
      // It is stopped once more until nothing can come any more.
      run?.owe(speed.name);
      void ext.runs.settle();
    }
    run?.end().catch((error) => ext.logError(speed.name, 'goes on', failureText(error)));
  }
}
