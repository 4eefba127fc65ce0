import type { Machine } from '@/sim/machines/machine';
import { Story } from '../story';
import type { PrinterLine, QueuedPrint } from './walked-printer';

export type TapName =
  | 'print'
  | 'start'
  | 'pause'
  | 'go on'
  | 'cancel'
  | 'cancel waiting'
  | 'cancel upload'
  | 'clean'
  | 'feed film'
  | 'stop film';

/** What the user has tapped on this phone, and how the app says that it has ended. */
export interface Tap {
  name: TapName;
  /** In the order of all that happens. */
  at: number;
  /** The print that the tap is for. For a new print, its id in the printer. */
  meant?: string;
  /** New prints that were still being sent then: a cancel withdraws them. */
  withdraws: readonly Tap[];
  end?: string;
  /** The app was closed before. */
  isLost?: boolean;
}

interface Print extends QueuedPrint {
  /** For the story. */
  name: string;
  isOthers: boolean;
  /** When it has last begun or gone on, in the order of all that happens, and when somebody else has ordered that. */
  begun: number;
  begunByHand: number;
  /** Since when it is the first one in the queue, by the clock. */
  firstSince: number;
  /** When it has left the queue, or somebody else has paused it, by the clock. */
  endedAt: number;
}

/**
 * Some orders name no print. If another phone's print has just taken the place of the user's own, his tap hits that one: for
 * this time nobody can prevent it.
 */
const NEWS_MS = 1000;

/** The taps that make the printer move, and those that end this. */
const MOVES: readonly TapName[] = ['print', 'clean', 'feed film'];
const STOPS: readonly TapName[] = ['cancel', 'stop film'];

const isStart = ({ name }: Pick<Tap, 'name'>) => name === 'start' || name === 'go on';
const isCancel = ({ name }: Pick<Tap, 'name'>) => name.startsWith('cancel');

/** Watches what the printer does and what the app says about it, and notes contradictions. */
export class PrintWitness extends Story {
  private readonly taps: Tap[] = [];
  /** All that have ever been in the queue. */
  private readonly prints = new Map<string, Print>();
  private count = 0;
  private hands = 0;
  private isMadeElsewhere = false;
  private isMoving = false;

  constructor(
    private readonly machine: Machine,
    private readonly readQueue: () => readonly QueuedPrint[],
    private readonly line: Pick<PrinterLine, 'startsByItself' | 'isMoving'>,
  ) {
    super();
    machine.on('report', this.look, this);
  }

  end(): void {
    this.machine.off('report', this.look, this);
  }

  /** Whatever the printer does during `act` counts as ordered by a person at the printer, or by another phone. */
  async byHand(act: () => unknown): Promise<void> {
    this.look();
    this.hands++;
    try {
      await act();
      this.look();
    } finally {
      this.hands--;
    }
  }

  /**
   * Creates a print of another phone. During any other act by hand, a new print counts as one that this phone has ordered
   * before.
   */
  async printElsewhere(create: () => unknown): Promise<void> {
    this.isMadeElsewhere = true;
    try {
      await this.byHand(create);
    } finally {
      this.isMadeElsewhere = false;
    }
  }

  nameOf = (id = '') => this.prints.get(id)?.name ?? '';

  isOwn(id: string): boolean {
    return this.prints.get(id)?.isOthers === false;
  }

  tap(name: TapName, shown?: string): Tap {
    const sent = this.taps.filter((one) => one.name === 'print' && !one.end && !one.isLost);
    const tap: Tap = { name, at: ++this.count, withdraws: [] };
    if (name === 'cancel' || name === 'cancel upload') tap.withdraws = sent;
    const last = this.taps.findLast((one) => one.name === 'print');
    // Cancelling an upload does not take back a print from before that.
    const isMeant = name === 'cancel upload' ? sent.length === 0 && last?.meant === shown : name !== 'print';
    if (isMeant) tap.meant = shown;
    this.taps.push(tap);
    this.tell(`tap: ${name} ${this.nameOf(tap.meant)}`);
    return tap;
  }

  tapEnded(tap: Tap, end: string): void {
    tap.end = end;
    this.look();
    this.tell(`${tap.name} ${this.nameOf(tap.meant)}: ${end}`);
    if (end !== 'done') return;
    const { name, meant = '' } = tap;
    const print = this.prints.get(meant);
    if (name === 'print') {
      if (!print) this.fault('a print was told as done, and the printer has none');
      const cancel = this.taps.find((one) => one.withdraws.includes(tap) && one.end === 'done');
      if (cancel) this.fault(`a print was told as done behind a ${cancel.name} that was told as done`);
    }
    // A start that names none is for the next one.
    const started = print ? [print] : [...this.prints.values()].filter(({ isOthers }) => !isOthers);
    const isDue = ({ phase, begun, endedAt }: Print) =>
      phase === 'running' ||
      begun > tap.at ||
      (this.line.startsByItself && phase !== 'paused') ||
      // It was at work until now.
      (begun > 0 && Date.now() - endedAt < NEWS_MS);
    if (isStart(tap) && started.length > 0 && !started.some(isDue))
      this.fault(`a ${name} was told as done, and nothing has started`);
    if (name === 'stop film' && this.isMoving) this.fault('a stop was told as done, and the film moves');
    this.checkHalts(`${name} was told as done`);
  }

  appClosed(): void {
    for (const tap of this.taps) tap.isLost = true;
  }

  private look(): void {
    this.lookAtHead();
    const queue = this.readQueue();
    const listed = new Set(queue.map(({ id }) => id));
    for (const print of this.prints.values())
      if (!listed.has(print.id) && print.phase !== 'gone') this.change(print, 'gone');
    for (const [place, { id, phase }] of queue.entries()) {
      const print = this.prints.get(id) ?? this.takeIn(id);
      if (place === 0) print.firstSince ||= Date.now();
      if (print.phase !== phase) this.change(print, phase);
    }
  }

  /** A user who has cancelled everything may reach into the printer, so the head must not move then. */
  private lookAtHead(): void {
    const wasMoving = this.isMoving;
    this.isMoving = this.line.isMoving?.(this.machine) ?? false;
    if (this.isMoving === wasMoving) return;
    this.tell(`printer: ${this.isMoving ? 'moves' : 'rests'}`);
    const last = this.taps.findLast(({ name }) => MOVES.includes(name) || STOPS.includes(name));
    if (this.isMoving && last && STOPS.includes(last.name) && last.end === 'done')
      this.fault(`it moves behind a ${last.name} that was told as done`);
  }

  private takeIn(id: string): Print {
    const isOthers = this.isMadeElsewhere;
    const name = `${isOthers ? "others'" : 'own'} ${this.prints.size + 1}`;
    const print: Print = {
      id,
      name,
      phase: 'ready',
      isOthers,
      begun: 0,
      begunByHand: 0,
      firstSince: 0,
      endedAt: 0,
    };
    this.prints.set(id, print);
    this.tell(`printer: has ${name}`);
    // They are sent one after the other.
    const orders = this.taps.filter((tap) => tap.name === 'print' && !tap.meant);
    const order = orders.find(({ end }) => !end) ?? orders.at(-1);
    if (order && !isOthers) order.meant = id;
    return print;
  }

  private change(print: Print, phase: QueuedPrint['phase']): void {
    const { name, phase: before } = print;
    const isByHand = this.hands > 0;
    this.count++;
    this.tell(`printer: ${name} is ${phase}${isByHand ? ', by hand' : ''}`);
    print.phase = phase;
    if (phase === 'gone' || (phase === 'paused' && isByHand)) print.endedAt = Date.now();
    if (phase === 'running') print.begun = this.count;
    if (phase === 'running' && isByHand) print.begunByHand = this.count;
    if (phase === 'gone' && before === 'ready' && !isByHand) {
      // If a print was only just sent, the printer may still wait for its data: then the cancelled upload was the one of
      // this print.
      const upload = this.taps.find(
        (tap) => tap.name === 'cancel upload' && tap.end !== 'done' && !tap.isLost,
      );
      if (upload) upload.meant = print.id;
    }
    if (print.isOthers && !isByHand) this.checkOthers(print, before);
    this.checkHalts(`a print is ${phase}`);
  }

  private checkOthers({ phase, firstSince }: Print, before: QueuedPrint['phase']): void {
    const { answerDelay, answerTravel, orderDelay } = this.machine.switches;
    const isNews = Date.now() - firstSince < NEWS_MS + answerDelay + answerTravel + orderDelay;
    const isByItself = before === (phase === 'gone' ? 'running' : this.line.startsByItself && 'ready');
    if (!isNews && !isByItself)
      this.fault(`another phone's print was ${before}, and is ${phase} by this phone`);
  }

  /** Checks that cancelled prints have ended and paused ones rest, unless somebody has started them again since. */
  private checkHalts(when: string): void {
    const wanted = this.taps.findLast(isStart)?.at ?? 0;
    for (const { id, phase, begunByHand } of this.prints.values()) {
      if (phase === 'gone') continue;
      const isHeld = ({ name, at }: Tap) =>
        name === 'pause' && phase === 'running' && at > Math.max(wanted, begunByHand);
      const halt = this.taps.find(
        (tap) => tap.meant === id && tap.end === 'done' && (isCancel(tap) || isHeld(tap)),
      );
      if (halt) this.fault(`${when}: one is ${phase} behind a ${halt.name} that was told as done`);
    }
  }

  /**
   * Once all links are good, taps without an answer must have been carried out, too, unless somebody has started the print
   * again since.
   */
  checkForgotten(): void {
    const lastStart = this.taps.findLast(isStart)?.at ?? 0;
    for (const { name, at, meant = '', end = '', isLost, withdraws } of this.taps) {
      const { phase, begunByHand = 0 } = this.prints.get(meant) ?? {};
      const isLast = at >= Math.max(lastStart, begunByHand);
      const isHeard = end === 'done' || /failed: (\d|COMMON_BUSY)/.test(end);
      const isUndone = isCancel({ name }) || (isStart({ name }) && end.includes('may still start'));
      const mayRun = isHeard || isLost || !isUndone;
      if (phase === 'running' && isLast && !mayRun) this.fault(`a ${name} that ${end} has been forgotten`);
      const left = withdraws.find(
        (print) => (this.prints.get(print.meant ?? '')?.phase ?? 'gone') !== 'gone',
      );
      if (end === 'done' && left) this.fault(`what a ${name} has withdrawn is still there`);
    }
  }

  checkEnds(): void {
    for (const { name, end, isLost } of this.taps) if (!end && !isLost) this.fault(`${name} never ends`);
  }

  get hasOpenOrder(): boolean {
    return this.taps.some(({ end }) => !end || end.includes('may still start'));
  }
}
