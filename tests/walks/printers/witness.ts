import type { Machine } from '@/sim/machines/machine';
import { Story } from '../story';
import type { QueuedPrint } from './walked-printer';

export type TapName =
  'print' | 'start' | 'pause' | 'go on' | 'cancel' | 'cancel waiting' | 'cancel upload' | 'clean';

/** What the user has tapped on this phone, and how the app says that it has ended. */
export interface Tap {
  name: TapName;
  /** In the order of all that happens. */
  at: number;
  /** The print that it is for; of a new one, what the printer has made of it. */
  meant?: string;
  /** New prints that were on their way then, of which a cancel makes nothing. */
  withdraws: readonly Tap[];
  end?: string;
  /** The app was closed before. */
  isLost?: boolean;
}

interface Print extends QueuedPrint {
  /** For the story. */
  name: string;
  isOthers: boolean;
  /** By the order of all that happens. */
  begun: number;
  /** When it was the first one, by the clock. */
  firstSince: number;
}

/**
 * Some orders name no print: what the user has tapped for his own may hit that of another phone which has come to its
 * place meanwhile. For so long nobody can help it.
 */
const NEWS_MS = 1000;

const isStart = ({ name }: Tap) => name === 'start' || name === 'go on';
const isCancel = ({ name }: Tap) => name.startsWith('cancel');

/** Sees what the printer does and what the app says of it, and notes where the one belies the other. */
export class PrintWitness extends Story {
  private readonly taps: Tap[] = [];
  /** All that have ever been in the queue. */
  private readonly prints = new Map<string, Print>();
  private count = 0;
  private hands = 0;

  constructor(
    private readonly machine: Machine,
    private readonly readQueue: () => readonly QueuedPrint[],
  ) {
    super();
    machine.on('report', this.look, this);
  }

  end(): void {
    this.machine.off('report', this.look, this);
  }

  /** Whatever the printer does meanwhile is the will of somebody who stands there, or of another phone. */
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

  nameOf = (id = '') => this.prints.get(id)?.name ?? '';

  isOwn(id: string): boolean {
    return this.prints.get(id)?.isOthers === false;
  }

  tap(name: TapName, shown?: string): Tap {
    const sent = this.taps.filter((one) => one.name === 'print' && !one.end && !one.isLost);
    const tap: Tap = { name, at: ++this.count, withdraws: [] };
    if (name === 'cancel' || name === 'cancel upload') tap.withdraws = sent;
    if (name !== 'print' && !(name === 'cancel upload' && sent.length > 0)) tap.meant = shown;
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
    if (isStart(tap) && !started.some(({ phase, begun }) => phase === 'running' || begun > tap.at))
      this.fault(`a ${name} was told as done, and nothing has started`);
    this.checkHalts(`${name} was told as done`);
  }

  appClosed(): void {
    for (const tap of this.taps) tap.isLost = true;
  }

  private look(): void {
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

  private takeIn(id: string): Print {
    const isOthers = this.hands > 0;
    const name = `${isOthers ? "others'" : 'own'} ${this.prints.size + 1}`;
    const print: Print = { id, name, phase: 'ready', isOthers, begun: 0, firstSince: 0 };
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
    if (phase === 'running') print.begun = this.count;
    if (print.isOthers && !isByHand) this.checkOthers(print, before);
    this.checkHalts(`a print is ${phase}`);
  }

  private checkOthers({ phase, firstSince }: Print, before: QueuedPrint['phase']): void {
    const { answerDelay, orderDelay } = this.machine.switches;
    const isNews = Date.now() - firstSince < NEWS_MS + answerDelay + orderDelay;
    const hasFinished = phase === 'gone' && before === 'running';
    if (!isNews && !hasFinished)
      this.fault(`another phone's print was ${before}, and is ${phase} by this phone`);
  }

  /** What was cancelled or held is so, unless somebody has wanted it again since. */
  private checkHalts(when: string): void {
    const wanted = this.taps.findLast(isStart)?.at ?? 0;
    for (const { id, phase } of this.prints.values()) {
      if (phase === 'gone') continue;
      const isHeld = (tap: Tap) => tap.name === 'pause' && phase === 'running' && tap.at > wanted;
      const halt = this.taps.find(
        (tap) => tap.meant === id && tap.end === 'done' && (isCancel(tap) || isHeld(tap)),
      );
      if (halt) this.fault(`${when}: one is ${phase} behind a ${halt.name} that was told as done`);
    }
  }

  /** Once everybody hears everybody, also what got no answer has won. */
  checkForgotten(): void {
    const phaseOf = ({ meant = '' }: Tap) => this.prints.get(meant)?.phase ?? 'gone';
    for (const tap of this.taps.filter(isCancel)) {
      const { name, end = '', withdraws } = tap;
      const isUnheard = end.includes('may still start') || end.includes('DISCONNECTED');
      if (isUnheard && phaseOf(tap) === 'running') this.fault(`a ${name} that ${end} has been forgotten`);
      const left = withdraws.find((print) => phaseOf(print) !== 'gone');
      if (end === 'done' && left) this.fault(`what a ${name} has withdrawn is ${phaseOf(left)}`);
    }
    for (const tap of this.taps.filter(isStart)) {
      const print = this.prints.get(tap.meant ?? '');
      const isLater = this.taps.some((one) => isStart(one) && one.at > tap.at);
      if (tap.end?.includes('may still start') && print?.phase === 'running' && !isLater)
        this.fault(`a ${tap.name} that ${tap.end} runs`);
    }
  }

  checkEnds(): void {
    for (const { name, end, isLost } of this.taps) if (!end && !isLost) this.fault(`${name} never ends`);
  }

  get hasOpenOrder(): boolean {
    return this.taps.some(({ end }) => !end || end.includes('may still start'));
  }
}
