import { sleep } from '@/common/timing';
import type { ProcessingExt } from '@/ext-framework/processing/controller/processing-ext';
import { sleepPhone } from '@/sim/machines/fast-clock';
import { leaveLan, linkApp } from '@/sim/machines/join-extension';
import type { SimulatedMachine } from '@/sim/machines/simulated-machine';
import { prompt } from './link-steps';
import type { Story } from './story';

/** How long the true state may take to show once all links are good, and the app to repeat what was lost. */
export const SETTLING_MS = 12_000;
/** How long an order without an answer may still be carried out. Until then, no cancel is certain. */
export const LATE_MS = 35_000;
/** How long the screen may lag behind the machine, whatever the link is like. */
const STALE_MS = 20_000;
/** A phone is not back before this time, so that the machine has handled everything that was sent. */
export const BACK_MS = 2500;
const LOOK_MS = 250;
/** After so long a sleep the link is dead. */
const LINK_SECONDS = 60;

export const endOf = (running: Promise<unknown>) =>
  running.then(
    () => 'done',
    (error) => `failed: ${error?.code ?? ''} ${error?.message ?? error}`,
  );

export type LinkedExt = Parameters<typeof linkApp>[0] & Pick<ProcessingExt, 'job'>;

/** A phone whose app is closed and opened, and whose link to the machine is lost and found. */
export abstract class PhoneScene<E extends LinkedExt> {
  abstract readonly witness: Story & { appClosed(): void };
  protected app?: { ext: E; link: ReturnType<typeof linkApp> };
  protected finding?: Promise<void>;
  private isLinked = false;
  private isOver = false;
  /** How much later than its answers the machine's own reports arrive, in ms. */
  reportDelay = 0;
  /** The link is lost with the next report. */
  losesNews = false;

  constructor(readonly machine: SimulatedMachine) {
    machine.setSwitches(prompt);
    void this.watchScreen();
  }

  /** Called at each start of the app. */
  protected abstract createExt(): E;

  async openApp(): Promise<void> {
    if (this.app) return;
    const ext = this.createExt();
    this.delayReports(ext);
    this.app = { ext, link: linkApp(ext, this.machine) };
    await this.findLink();
  }

  private delayReports(ext: E): void {
    const take = ext.deviceCmdParsing.bind(ext);
    let last = 0;
    ext.deviceCmdParsing = (report) => {
      if (this.losesNews) {
        this.losesNews = false;
        this.witness.tell('the link is lost with a report');
        return this.loseLink();
      }
      // No report may overtake the one before.
      last = Math.max(last, Date.now() + this.reportDelay);
      const delay = last - Date.now();
      if (delay <= 0) return take(report);
      setTimeout(() => this.app?.ext === ext && this.isLinked && take(report), delay);
    };
  }

  closeApp(): void {
    this.app?.link.close();
    this.witness.appClosed();
    this.app = undefined;
    this.isLinked = false;
    // A search by the closed app never ends.
    this.finding = undefined;
  }

  loseLink(): void {
    if (!this.isLinked) return;
    this.isLinked = false;
    this.app!.link.loseLink();
  }

  async findLink(): Promise<void> {
    const { app } = this;
    if (!app || this.isLinked) return;
    this.isLinked = true;
    // A silent machine refuses the connection; the host tries again.
    this.finding = app.link.findLink().catch(() => {
      if (app === this.app) this.loseLink();
    });
    await this.finding;
  }

  leaveLan(): void {
    if (this.isLinked) leaveLan(this.app!.ext, this.machine);
  }

  async sleep(seconds: number): Promise<void> {
    sleepPhone(seconds);
    if (seconds < LINK_SECONDS || !this.isLinked) return;
    this.loseLink();
    await this.findLink();
  }

  /** What the phone shows although it is not true. Empty when the screen is right. */
  protected abstract get untruth(): string;

  protected get isHeard(): boolean {
    if (!this.app || !this.isLinked) return false;
    const { isConnected, isSilent } = this.shown;
    return isConnected && !isSilent;
  }

  /** Checks all the time that a state which the screen shows as the present one is true, whatever the links are like. */
  private async watchScreen(): Promise<void> {
    for (let wrongFor = 0; !this.isOver; await sleep(LOOK_MS)) {
      const isWrong = this.isHeard && this.untruth !== '';
      wrongFor = isWrong ? wrongFor + LOOK_MS : 0;
      if (wrongFor === STALE_MS) this.witness.fault(`for ${STALE_MS / 1000} s it ${this.untruth}`);
    }
  }

  protected stopWatching(): void {
    this.isOver = true;
  }

  protected async expectTruth(): Promise<void> {
    await this.until(() => this.isHeard && this.untruth === '');
    if (!this.isHeard) this.witness.fault('does not hear the machine');
    else if (this.untruth) this.witness.fault(this.untruth);
  }

  protected get shown() {
    const { state, isMachineSilent } = this.app!.ext.job!;
    return { ...state, isSilent: isMachineSilent.value };
  }

  protected async until(isTrue: () => boolean, limit = SETTLING_MS): Promise<boolean> {
    for (const end = Date.now() + limit; Date.now() < end; await sleep(50)) if (isTrue()) return true;
    return isTrue();
  }
}
