/*
 * Plays one walk around a simulated printer, with taps in the app, acts by hand at the printer and
 * orders from another phone. Taps and acts by hand pass through the witness, which follows the
 * printer's queue, while the scene itself compares what the app shows with that queue. After the
 * steps, settle makes everything work again, checks what the app says and takes one more print
 * through its whole course. Then end closes the app and releases the printer. What differs between
 * printers comes in through the line.
 */
import { sleep } from '@/common/timing';
import type { MachineSwitches } from '@/sim/machines/machine';
import type { SimulatedMachine } from '@/sim/machines/simulated-machine';
import { stagesOf } from '../../moments/rows';
import { prompt } from '../link-steps';
import { BACK_MS, endOf, LATE_MS, PhoneScene, SETTLING_MS } from '../phone-scene';
import { AtPrinter, type PrinterApp, type PrinterLine, type QueuedPrint } from './walked-printer';
import { PrintWitness, type TapName } from './witness';

const goodLink: Partial<MachineSwitches> = { ...prompt, power: true, lidOpen: false };
const endStages = stagesOf.idle;
/** The longest time that a printer needs to start up, or to clean its heads. */
const REST_MS = 8000;

/** A phone with the app, a printer with its queue, a person at the printer, and another phone. */
export class PrinterScene<E extends PrinterApp = PrinterApp> extends PhoneScene<E> {
  readonly witness: PrintWitness;
  readonly at: AtPrinter;
  /** What the phone keeps for the app. */
  private kept = new Map<string, unknown>();

  constructor(
    machine: SimulatedMachine,
    private readonly line: PrinterLine<E>,
    private readonly createApp: (kept: Map<string, unknown>) => E,
  ) {
    super(machine);
    this.at = new AtPrinter(machine, line);
    this.witness = new PrintWitness(machine, this.at.queue, line);
  }

  protected createExt(): E {
    return this.createApp(this.kept);
  }

  /**
   * In this test the modules of a closed app still exist, so none of them may wait for an answer. What the app stores from
   * now on is lost.
   */
  override closeApp(): void {
    const { app } = this;
    super.closeApp();
    // The closed app was given the old map, so its late writes end up there, while the next app
    // starts from this copy of what was stored until now.
    this.kept = new Map(this.kept);
    const refuse = () => Promise.reject(new Error('the app has ended'));
    // The calls are replaced on the apis object itself, so a module that looks one up there later
    // is refused at once. Without an app or its apis there are no names to go through.
    for (const name of Object.keys(app?.ext.apis ?? {})) Object.assign(app!.ext.apis!, { [name]: refuse });
  }

  turn(switches: object): Promise<void> {
    return this.byHand(() => this.machine.setSwitches(switches));
  }

  byHand(act: (at: AtPrinter) => unknown): Promise<void> {
    return this.witness.byHand(() => act(this.at));
  }

  async cutPower(): Promise<void> {
    await this.turn({ power: false });
    this.loseLink();
    await sleep(1000);
    await this.turn({ power: true });
    await this.findLink();
  }

  /** Brings the running print to its last pass, and waits for its end. */
  async finishPrint(): Promise<void> {
    const [print] = this.at.queue();
    if (print?.phase !== 'running') return;
    this.at.hurry();
    // Waits for this id to leave the queue, not for an empty queue, because other prints may wait
    // behind it.
    await this.until(() => !this.at.queue().some(({ id }) => id === print.id), LATE_MS);
  }

  /** The print that the user sees. */
  private get shownPrint(): string {
    const { stage, taskId } = this.shown;
    // In an end stage no print is named, so that a tap is not held against one that is already
    // over.
    return endStages.includes(stage) ? '' : taskId;
  }

  /** Taps a button, and answers how the app says that this has ended. */
  async tap(name: TapName): Promise<string> {
    const { app, witness, line } = this;
    if (!app) return 'closed';
    const { ext } = app;
    const job = ext.job!;
    // The last waiting print is the one to withdraw: with a running, b ready and c ready, it is c.
    const waiting = line.listed(ext).findLast(({ phase }) => phase === 'ready');
    if (name === 'cancel waiting' && !waiting) return 'nothing waits';
    // Noted before the order is sent, so that its place in the count comes before anything the
    // printer does in answer.
    const tap = witness.tap(name, name === 'cancel waiting' ? waiting!.id : this.shownPrint);
    const orders: Record<TapName, () => Promise<unknown>> = {
      print: async () => {
        // The witness may already have tied this tap to an own print that came into the queue; the
        // id in the app's answer replaces that guess.
        tap.meant = await line.print(ext);
      },
      start: () => job.start(),
      pause: () => job.pause(),
      'go on': () => ext.processManager!.continueProcess!(),
      cancel: () => job.cancel(),
      'cancel waiting': () => job.cancel(waiting!.id),
      'cancel upload': () => job.cancelUpload(),
      clean: () => line.clean(ext),
      'feed film': () => line.feed!(ext, true),
      'stop film': () => line.feed!(ext, false),
    };
    const end = await endOf(orders[name]());
    // An answer that arrives after the app was closed or opened anew does not count as the end of
    // this tap.
    if (app === this.app) witness.tapEnded(tap, end);
    return end;
  }

  protected get untruth(): string {
    const { witness } = this;
    const { stage } = this.shown;
    const queue = this.at.queue();
    const own = queue.filter(({ id }) => witness.isOwn(id));
    const isOwnFirst = own.length > 0 && own[0] === queue[0];
    // With another phone's print running and an own one ready behind it, the app must show an end
    // stage or WAIT_START. With an own paused print in front, it must show a stage of paused.
    const due = isOwnFirst ? stagesOf[own[0]!.phase as 'ready'] : [...endStages, 'WAIT_START'];
    const textOf = (prints: readonly QueuedPrint[]) =>
      prints.map(({ id, phase }) => `${witness.nameOf(id)} ${phase}`).join(', ');
    const listed = textOf(this.line.listed(this.app!.ext));
    if (due.includes(stage) && listed === textOf(own)) return '';
    return `shows ${JSON.stringify({ stage, listed })} while the printer has ${textOf(queue) || 'nothing'}`;
  }

  async settle(): Promise<void> {
    const { witness, at, line } = this;
    await this.turn({ ...goodLink, ...line.troubles });
    this.reportDelay = 0;
    await this.finding;
    this.loseLink();
    await sleep(BACK_MS);
    await (this.app ? this.findLink() : this.openApp());
    await sleep(witness.hasOpenOrder ? LATE_MS : SETTLING_MS);
    if (line.feed) await this.tap('stop film');
    await this.expectTruth();
    // These checks look for prints that are still in the queue, so they must come before it is
    // cleared.
    witness.checkForgotten();
    witness.checkEnds();
    await this.byHand(() => at.clear());
    await sleep(REST_MS);
    const expectTap = async (name: TapName, phase: string) => {
      const end = await this.tap(name);
      // An empty queue reads as gone, which is what the last cancel below waits for.
      const phaseOf = () => at.queue()[0]?.phase ?? 'gone';
      const isThere = await this.until(() => phaseOf() === phase, 3000);
      if (end !== 'done' || !isThere) witness.fault(`afterwards, ${name} ${end}; the print is ${phaseOf()}`);
    };
    if (line.startsByItself) await expectTap('print', 'running');
    else {
      await expectTap('print', 'ready');
      await expectTap('start', 'running');
    }
    await expectTap('pause', 'paused');
    await sleep(1000);
    await expectTap('go on', 'running');
    await expectTap('cancel', 'gone');
  }

  async end(): Promise<void> {
    this.stopWatching();
    await this.turn({ ...goodLink, ...this.line.troubles });
    const { app } = this;
    this.closeApp();
    app?.ext.dispose();
    await this.byHand(() => this.at.clear());
    await this.turn({ usb: false });
    this.witness.end();
    // The machine outlives this scene, so the next walk should not begin while a connection of
    // this one is still open.
    await this.until(() => this.machine.connections === 0, 10_000);
  }
}
