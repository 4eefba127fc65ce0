/*
 * Tries single rows of the table of moments: it brings a machine to a moment, changes the link,
 * has the user tap, and checks what the machine does and what the screen says. `startBench` sets
 * up the phone, cloud, machine and page once and returns `tryRow`, which runs `reset`, `tapAt` and
 * `check` for each row. `hand` gives the machine's real state and `screen` the app's view of it;
 * the checks compare the two. The helpers in the page are lost with a reload, so `connect`
 * installs them anew. One bench can try only one row at a time, as all rows share its machine and
 * page.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { SabloMaxDevice } from '@/exts/laser/device/sablo-max-device';
import type { MachineSwitches } from '@/sim/machines/machine';
import type { PrintDesign } from '@/sim/machines/print-designs';
import { startCloud } from '../harness/cloud';
import { startMachines } from '../harness/machines';
import { openPage } from '../harness/page';
import { startPhone } from '../harness/phone';
import { atLaser } from './at-machine';
import type { MachineUnderTest } from './machines';
import { installPageSide, type OrderName, type OwnTap, type Road } from './page-side';
import { changes, type Link, links, type Moment, type Row, SPEED, stagesOf } from './rows';

/** Repeated, as the app takes a short text for the path of a file. */
const FRAME = `G90\nG0X10Y10S40F60000\n${'G1X60Y10\nG1X60Y40\nG1X10Y40\nG1X10Y10\n'.repeat(3)}`;
const JOB = `${FRAME}G1X20Y20S500F600\nG1X50Y20\nG1X50Y30\n`;
const PROJECT: PrintDesign = {
  device: {},
  canvasId: 'one',
  canvas: [
    {
      id: 'one',
      displays: [{ id: 'a', type: 'PATH', x: 9, y: 9, width: 50, height: 30, path: 'M9 9L59 9L59 39L9 39Z' }],
    },
  ],
};

/** How long the true state may take to show, and a lost link to come back. */
const PATIENCE_MS = 12_000;
/** Longer than an order is late. */
const LATE_MS = 1600;
/** How long a printer may take to start up, without accepting orders. */
const STARTUP_MS = 3000;

/**
 * What `reset` restores before each row, so no row inherits the link or the delays of the one
 * before.
 */
const good: Partial<MachineSwitches> = {
  power: true,
  lan: true,
  cloud: true,
  refuses: false,
  silent: false,
  answerDelay: 0,
  orderDelay: 0,
  transferDelay: 0,
};

/**
 * Asks at once and then every 30 ms. The deadline is looked at only after a "no", so an answer
 * that takes long still counts.
 */
async function until(isTrue: () => boolean | Promise<boolean>, what: string): Promise<void> {
  const end = Date.now() + PATIENCE_MS;
  while (!(await isTrue())) {
    if (Date.now() > end) throw new Error(`waited in vain: ${what}`);
    await sleep(30);
  }
}

/** The machine was not brought to the moment, so nothing was tried. */
class MomentMissed extends Error {}

/** Starts a phone with the app and a machine, on which rows of the table are tried. */
export async function startBench({
  sn,
  steps,
  calls,
  isLocalOnly,
  at = atLaser,
  design = PROJECT,
  takesUpLate = false,
  keepsWaiting,
  frameStage,
  startsByItself,
}: MachineUnderTest) {
  const phone = await startPhone();
  const cloud = await startCloud(phone.address);
  const machines = await startMachines(phone, cloud);
  const machine = machines.machineOf(sn);
  const hand = at(machine);
  const project = { vyxPath: '/AppData/vyxFile.vyx', canvasId: design.canvasId, frame: FRAME };
  await phone.files.write(project.vyxPath, JSON.stringify(design));
  const { page } = await openPage(phone.address, cloud.url, { speed: SPEED });

  // The first page has to wait until its modules are compiled, which can outlast Playwright's
  // usual 30 seconds.
  page.setDefaultTimeout(300_000);

  // Runs at the start and after each reload. The steps depend on each other: the app has to be
  // loaded to scan, the machine has to be found to be connected, and `laser` has to exist before
  // the page side is installed.
  async function connect(): Promise<void> {
    await page.waitForFunction(() => globalThis.KWS && globalThis.QO?.onlineDeviceManager);
    await page.evaluate(() => KWS.kwsExtService.scanDevice());
    const isFound = (ip: string) => QO.onlineDeviceManager.allDevices.some((device) => device.ip === ip);
    await page.waitForFunction(isFound, machine.address);
    await page.evaluate(async (ip) => {
      globalThis.laser = (await KWS.kwsExtService.connectExtSimple({ ip })) as unknown as SabloMaxDevice;
    }, machine.address);
    await page.evaluate(installPageSide, { job: JOB, frame: FRAME });
  }
  await connect();

  const turn = async (switches: Partial<MachineSwitches>) => {
    machine.setSwitches(switches);
    await machine.ready;
  };
  // The later changes of a link, still under way. `turnLink` returns after the first switch, so
  // that the tap falls between the changes; `check` and `reset` wait for the rest.
  let changing = Promise.resolve();
  const turnLink = async (link: Link) => {
    await turn(links[link]);
    changing = (async () => {
      for (const [after, switches] of changes[link] ?? []) {
        await sleep(after);
        await turn(switches);
      }
    })();
  };
  const screen = () => page.evaluate(() => pageSide.screen());
  const dueStages = () => (hand.isFraming && frameStage ? [frameStage] : stagesOf[hand.phase]);
  // Turns a failure on the way to the moment into `MomentMissed`, which makes `tryRow` try again
  // instead of blaming the app.
  const missed = ({ message }: Error) => {
    throw new MomentMissed(message);
  };
  const untilShown = (...stages: string[]) =>
    until(async () => stages.includes((await screen()).stage), stages.join()).catch(missed);

  /** Starts a job of a second phone, and waits until the first phone shows it. */
  async function giveOthersJob(): Promise<void> {
    hand.giveOthersJob();
    // A printer may begin the job later.
    if (hand.phase === 'running') await untilShown(...stagesOf.running);
  }

  /** Brings the machine to the moment, the link to its state, and has the user tap. Answers how that ended. */
  async function tapAt({ moment, link, origin, tap }: Row): Promise<string> {
    const isLong = moment === 'half transferred';
    // `calls` stays undefined where the machine has none for this order and origin.
    const road = (name: OrderName | OwnTap, given = { ...project, autoStart: 1 }): Road => ({
      origin,
      calls: calls[name]?.[origin]?.(given),
    });
    const order = (name: OrderName, autoStart = 1) => {
      const given = { ...project, autoStart };
      const prepare = name === 'job' ? calls.prepare?.(given) : undefined;
      const options = { isLong, prepare };
      return page.evaluate(([by, it, how]) => pageSide.order(by, it, how), [
        road(name, given),
        name,
        options,
      ] as const);
    };
    const end = () => page.evaluate(() => pageSide.orderEnd());
    const act = async (): Promise<string> => {
      await turnLink(link);
      // Here the person at the machine stops the job, and the user taps nothing. "done" makes
      // `check` demand a machine at rest, as after a confirmed tap.
      if (tap === 'others stop') await hand.stop();
      if (tap === 'others work') await giveOthersJob();
      if (tap === 'others stop') return 'done';
      // The user cancels only their own upload, which must not end the job of the other phone.
      const own = tap === 'others work' ? 'cancel upload' : tap;
      return page.evaluate(([by, it]) => pageSide.tap(by, it), [road(own), own] as const);
    };
    const needsJob: readonly Moment[] = ['waiting', 'starting', 'running', 'paused', 'resuming', 'finishing'];
    if (needsJob.includes(moment)) {
      // Uploaded with `autoStart` 0, so the job waits at the machine, unless that kind starts by
      // itself.
      await order('job', 0);
      const uploaded = await end();
      if (uploaded !== 'done') throw new MomentMissed(`the upload ${uploaded}`);
      await untilShown(...(startsByItself ? stagesOf.running : stagesOf.ready));
    }
    if (moment === 'running' || moment === 'paused' || moment === 'resuming' || moment === 'finishing') {
      try {
        if (!startsByItself) hand.start();
      } catch (error) {
        missed(error as Error);
      }
      // The app has to know that the job runs before it is paused or finished; otherwise the tap
      // would belong to another moment.
      await untilShown('START_PROCESS');
    }
    if (moment === 'paused' || moment === 'resuming') {
      hand.pause();
      await untilShown('PAUSE_PROCESS');
    }
    // Not waited for, as the moment is the finishing itself.
    if (moment === 'finishing') hand.finish();
    if (moment === 'framing') {
      await order('frame');
      const framed = await end();
      if (framed !== 'done') throw new MomentMissed(`the frame ${framed}`);
      await until(() => hand.isFraming, 'the frame').catch(missed);
      await untilShown(...dueStages());
    }

    // Moments without a step are states of the machine, reached above, so the tap can follow at
    // once. Only "checking" still gives its order here and taps without waiting for its end.
    const step = steps[moment];
    if (!step) {
      if (moment === 'checking') await order('job');
      return act();
    }
    // Slows the transfer, so that it can be held in the middle.
    if (step.when === 0.5) await turn({ transferDelay: 20 });
    // Asked before the order and not awaited: the hold has to be in place when the order gets
    // there, and waiting here would block the order that is to reach it.
    const reached = page.evaluate((it) => pageSide.holdAt(it), step);
    const isStart = moment === 'starting' || moment === 'resuming';
    await order(isStart ? 'start' : moment === 'frame ordered' ? 'frame' : 'job');
    // Whichever comes first decides. If the order ends before the step is reached, the moment was
    // missed. Once the step is reached, a later failure of the other branch is ignored, as
    // `Promise.race` has already settled.
    await Promise.race([
      reached,
      end().then(async (how) => {
        // Some orders go on after their answer.
        if (how === 'done') await sleep(3000);
        throw new MomentMissed(`the order ${how} ahead of "${moment}"`);
      }),
    ]);
    await turn({ transferDelay: 0 });
    // The order is still held in the page, so the link changes exactly at the moment. `release`
    // then gets the tap.
    await turnLink(link);
    if (tap === 'others work') await giveOthersJob();
    const own = tap === 'others work' || tap === 'others stop' ? 'cancel upload' : tap;
    return page.evaluate(([by, it]) => pageSide.release(by, it), [road(own), own] as const);
  }

  /** Whether the screen shows what the machine does, or says that it can't know. */
  async function isTruth(): Promise<boolean> {
    const { stage, isConnected, isSilent, error } = await screen();
    // An example: while the machine runs, a screen that shows it idle is wrong, but passes if its
    // error says "not confirmed".
    if (dueStages().includes(stage)) return true;
    return (
      stage === 'DISCONNECT' || !isConnected || isSilent || /not confirmed|disconnected/.test(error ?? '')
    );
  }

  // Judges by how the tap ended. A confirmed tap must be true at once and stay so; an unconfirmed
  // one must still bring the machine to rest where the link merely delays orders. In both cases
  // the screen has to come round to the truth.
  async function check(row: Row, ended: string): Promise<void> {
    const isAtRest = () => hand.phase === 'idle' || hand.phase === 'done';
    // A machine that takes up orders late may briefly be ready or framing after the tap. That is
    // tolerated while watching, but the wait for rest that follows still has to succeed.
    const isHarmless = () => isAtRest() || (takesUpLate && (hand.phase === 'ready' || hand.isFraming));
    if (row.tap === 'others work') {
      // Gives a wrong stop time to reach the machine. Nothing else is asked of this row: the other
      // phone's job just has to be there still.
      await sleep(300);
      if (!hand.hasOthersJob()) throw new Error("it has stopped another phone's job");
      return;
    }
    const isLate = row.link === 'late' || row.link === 'very late';
    if (ended === 'done') {
      if (!isHarmless()) throw new Error(`it was confirmed while the machine was ${hand.phase}`);
      // Watched for 1600 ms on a late link and for 300 ms otherwise, since an order still on its
      // way could start the machine after the confirmation.
      const end = Date.now() + (isLate ? LATE_MS : 300);
      while (Date.now() < end) {
        if (!isHarmless()) throw new Error(`it was confirmed, then the machine was ${hand.phase}`);
        await sleep(20);
      }
      await until(isAtRest, 'the machine at rest, for the tap done');
    } else if (isLate || row.link === 'slow' || (row.link === 'only in the cloud' && !isLocalOnly)) {
      // An order that is late may arrive when the machine already seems at rest, so its delay is
      // waited out before looking.
      await sleep(isLate ? LATE_MS : 0);
      await until(isAtRest, `the machine at rest, for the tap ${ended}`);
    }
    await changing;
    // After the link has changed, the machine has to come to rest too, unless the tap was refused.
    // One that `keepsWaiting` is judged by `isHarmless` instead.
    if (changes[row.link] && !/refused/.test(ended))
      await until(
        keepsWaiting ? isHarmless : isAtRest,
        `the machine at rest behind the changes, for the tap ${ended}`,
      );
    await until(isTruth, `the truth on the screen, for the tap ${ended}`).catch(async ({ message }) => {
      throw new Error(`${message}: ${(await screen()).stage} while the machine is ${hand.phase}`);
    });
  }

  async function reset(): Promise<void> {
    // First the changes of the last row have to be over, or they would undo the good switches set
    // next.
    await changing;
    await turn(good);
    await hand.stop();
    const isBack = async () => {
      // All three have to agree: the machine is idle, the page reaches it, and the screen shows it
      // connected and idle.
      if (hand.phase !== 'idle' || !(await page.evaluate(() => pageSide.isReached()))) return false;
      const { stage, isConnected } = await screen();
      return isConnected && stagesOf.idle.includes(stage);
    };
    try {
      await until(isBack, 'the connection');
      // An order of the last row may still be going on and bring a new job. Its end is awaited for
      // at most 20 seconds, then the machine is stopped once more.
      await page.evaluate(() =>
        Promise.race([pageSide.orderEnd(), new Promise((go) => setTimeout(go, 20_000))]),
      );
      await hand.stop();
      await until(isBack, 'the end of the order');
    } catch {
      // The app hasn't recovered by itself, so the next row gets a fresh page.
      await page.reload();
      await connect();
    }
  }

  /** Fails when the row does not hold. After a lost link the connection may be lost once more, and the order fail. */
  return async function tryRow(row: Row, triesLeft = 2): Promise<void> {
    await reset();
    try {
      await check(row, await tapAt(row));
    } catch (error) {
      // Only a missed moment is tried again, three times in all with the default of 2. A failed
      // check is thrown at once, so a retry can't hide it.
      if (!(error instanceof MomentMissed) || triesLeft === 0) throw error;
      // After changes of the link a printer may still be starting up and accept no orders yet.
      if (changes[row.link]) await sleep(STARTUP_MS);
      await tryRow(row, triesLeft - 1);
    }
  };
}
