import { failureText } from '@/common/failure-text';
import { type Borrowed, borrowed } from '@/ext-framework/core/runs/borrowed';
import type { MachineRun } from '@/ext-framework/core/runs/machine-run';
import { StoppableOrders } from '@/ext-framework/core/runs/stoppable-orders';
import type { FilmPrinter } from '../film-printer';

type DrivingPrinter = Pick<FilmPrinter, 'apis' | 'runs' | 'logError'>;

/** The kind of the runs. */
export const DRIVE = 'drive';

/** How fast film goes through the roaster. */
export const filmFeed = (ext: DrivingPrinter) =>
  borrowed<number>({
    name: 'filmFeed',
    former: () => 0,
    write: (value) => ext.apis!.motionAlwaysGo({ data: { axis: 'film', dir: 1, value } }),
  });

export const powderFlow = (ext: DrivingPrinter, type = 'loop') =>
  borrowed<number>({
    name: `powder ${type}`,
    former: () => 0,
    write: (value) => ext.apis!.powderLoop({ data: { action: 'set_speed', type, value } }),
  });

/** What a printer moves until it is told to stop. It also comes to rest when the app leaves it or is lost. */
export class Drive {
  private readonly orders = new StoppableOrders();
  private run?: MachineRun;

  constructor(
    private readonly ext: DrivingPrinter,
    private readonly speed: Borrowed<number>,
  ) {}

  async start(speed: number): Promise<void> {
    const leave = async () => {
      this.run = undefined;
    };
    this.run ??= this.ext.runs.begin(DRIVE, { second: 'beside', stop: leave });
    const { run } = this;
    await this.orders.send(() => run.borrow(this.speed, speed));
  }

  /** One that fails is repeated. */
  async stop(): Promise<void> {
    const { run, speed, ext } = this;
    this.run = undefined;
    try {
      await this.orders.cancel(() => speed.write(0));
      if (!this.run) run?.keep(speed.name);
    } finally {
      run?.end().catch((error) => ext.logError(speed.name, 'goes on', failureText(error)));
    }
  }
}
