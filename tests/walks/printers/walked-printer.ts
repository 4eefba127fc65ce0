import { sleep } from '@/common/timing';
import type { Machine } from '@/sim/machines/machine';
import type { LinkedExt } from '../phone-scene';

export type PrintPhase = 'ready' | 'running' | 'paused' | 'gone';

/** A print in the printer's queue. */
export interface QueuedPrint {
  id: string;
  phase: PrintPhase;
}

export type PrinterApp = LinkedExt & { dispose(): void };

/** A request to the printer, as another phone sends it. */
type Request = readonly [name: string, request?: { params?: object; data?: object }];

export interface PrinterTask {
  id: string;
  status: string;
  currentPrintPass: number;
  totalPrintPass: number;
}

/** What one line of printers does in its own way. */
export interface PrinterLine<E extends PrinterApp = PrinterApp> {
  /** The states of a print, by the printer's words. */
  phases: Readonly<Record<string, PrintPhase>>;
  /** A print begins as soon as the printer has all that it needs. */
  startsByItself?: boolean;
  /** Whether the head moves for something other than a print. */
  isMoving?(machine: Machine): boolean;
  list: string;
  tasksOf(answer: never): readonly PrinterTask[];
  start: Request;
  pause: Request;
  cancel(id: string): Request;
  /** Creates a print of another phone, with all that it needs. */
  createElsewhere(ask: (...request: Request) => unknown): unknown;
  /** Gives the printer the open design, and answers with its task. */
  print(ext: E): Promise<string>;
  clean(ext: E): Promise<unknown>;
  /** Moves its film by hand, or stops it. */
  feed?(ext: E, isOn: boolean): Promise<unknown>;
  /** The prints of this phone, as it lists them. */
  listed(ext: E): readonly QueuedPrint[];
  /** What keeps the printer from its work, by the names of its switches. */
  troubles: Readonly<Record<string, boolean | number>>;
}

/** Somebody beside the printer, or at another phone. */
export class AtPrinter {
  constructor(
    readonly machine: Machine,
    private readonly line: PrinterLine,
  ) {}

  private readonly ask = (...[name, request]: Request): unknown =>
    this.machine.ways.calls!.new![name]!(this.machine, { params: {}, data: {}, ...request } as never);

  private get tasks(): readonly PrinterTask[] {
    return this.line.tasksOf(this.ask(this.line.list) as never);
  }

  readonly queue = (): QueuedPrint[] =>
    this.tasks.map(({ id, status }) => ({ id, phase: this.line.phases[status]! }));

  private async order(request: Request): Promise<void> {
    // The printer may refuse the request.
    await Promise.resolve()
      .then(() => this.ask(...request))
      .catch(() => undefined);
    // The printer may go on for this time.
    await sleep(this.machine.switches.haltDelay);
  }

  start = () => this.order(this.line.start);
  pause = () => this.order(this.line.pause);
  cancel = (id: string) => this.order(this.line.cancel(id));
  createElsewhere = () => this.line.createElsewhere(this.ask);

  /** Brings the running print to its last pass. */
  hurry(): void {
    const [task] = this.tasks;
    if (task) task.currentPrintPass = task.totalPrintPass - 1;
  }

  async clear(): Promise<void> {
    for (const { id } of this.queue().reverse()) await this.cancel(id);
  }
}
