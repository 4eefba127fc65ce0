/*
 * Puts an object on the page through which a test gives orders to the extension, catches one of
 * its calls at a chosen point and taps just then. holdAt has to be called before the order, since
 * it wraps the method that the order will reach; its promise resolves when that point comes, and
 * release then has the tap made. The variables running and goOn carry the state between these
 * calls. Outcomes of orders and taps are turned into strings, 'done' or 'failed: ' with the
 * reason.
 */
import type { Ext } from '@/ext-framework/contract/ext';
import type { Step } from './machines';
import type { Origin, Tap } from './rows';

/**
 * The two taps left out have no entry in the table of taps below, so the type keeps callers from
 * asking for them here.
 */
type OwnTap = Exclude<Tap, 'others stop' | 'others work'>;
type OrderName = 'job' | 'start' | 'frame';

interface Screen {
  stage: string;
  isConnected: boolean;
  /** The page says that a command got no answer. */
  isSilent: boolean;
  error: string | null;
}

interface OrderOptions {
  autoStart: number;
  /** Several pieces of a file long. */
  isLong: boolean;
}

/** What the table does on the page. */
export interface PageSide {
  /** Gives an order, and does not wait for its end. */
  order(origin: Origin, name: OrderName, options: OrderOptions): Promise<void>;
  /** How the last order has ended. */
  orderEnd(): Promise<string>;
  /** Stops the extension at the step until `release`, which has the user tap as soon as it goes on. */
  holdAt(step: Step): Promise<void>;
  release(origin: Origin, tap: OwnTap): Promise<string>;
  tap(origin: Origin, tap: OwnTap): Promise<string>;
  screen(): Screen;
  /** The machine answers on the LAN: a connection may pass for alive a while after its end. */
  isReached(): Promise<boolean>;
}

declare global {
  // It has to be var: let or const would not make it a property of globalThis in the eyes of
  // TypeScript.
  var pageSide: PageSide;
}

interface Options {
  job: string;
  frame: string;
  vyxPath: string;
}

/** Runs on the page, so it uses nothing from around it. */
export function installPageSide({ job, frame, vyxPath }: Options): void {
  type Call = (...args: unknown[]) => Promise<unknown>;
  const ignore = () => undefined;
  // Looked up at each use, so an extension that has been replaced meanwhile is not kept by
  // accident.
  const ext = () => globalThis.laser;
  // A call over the bridge can fail in two ways, by its own code or by success 0 in the data. Both
  // are thrown in the same shape, which endOf reads; a good answer gives no value.
  const native = async (url: string, payload: object = {}) => {
    const { code, msg, data } = JSON.parse(await globalThis.__orvelBridgeDispatch!(url, payload));
    if (code !== 'SUCCESS') throw { code, message: msg };
    if (data?.success === 0) throw { code: data.failKey, message: data.message };
  };
  const sablo = () => /LR3[15]0/.test(ext().id);
  const fennow = () => !ext().processManager;
  const sabloJob = (autoStart: number) => native('lr310/uploadGcode', { gcodePath: 'task/gcode.txt', autoStart: Boolean(autoStart) });
  const endOf = (running: Promise<unknown>) =>
    running.then(
      () => 'done',
      (error) => `failed: ${error?.code ?? ''} ${error?.message ?? error} ${error?.cause?.message ?? ''}`,
    );

  // A sablo takes its job by one route whatever the origin, while the other lines differ by
  // origin.
  const orders: Record<OrderName, Record<Origin, (autoStart: number) => Promise<unknown>>> = {
    job: {
      page: (autoStart) => sablo() ? sabloJob(autoStart) : (ext().processing as Ext['processing']).uploadGCode(ignore, ignore, ignore),
      pm: (autoStart) => sablo() ? sabloJob(autoStart) : native('uploadGCodeWithCheck', { autoStart }),
      common: (autoStart) => sablo() ? sabloJob(autoStart) : native('uploadGcode'),
    },
    start: {
      page: () => ext().job!.start(),
      pm: () => native(sablo() ? 'pm/continueProcess' : 'pm/startProcess'),
      common: () => native(sablo() ? 'pm/continueProcess' : 'pm/startProcess'),
    },
    frame: {
      page: () => sablo() ? native('lr310/startWalkBorder', { gcode: frame }) : ext().processing.startWalkBorder(frame),
      pm: () => ext().frame.start(frame),
      common: () => (ext().id === 'CM420' || sablo() || fennow() ? ext().frame.start(frame) : native('walkBorder', { vyxPath })),
    },
  };
  const taps: Record<OwnTap, Record<Origin, () => Promise<unknown>>> = {
    cancel: {
      page: () => ext().processing.cancelProcess(),
      pm: () => native(fennow() ? 'fennowm/cancelProcess' : sablo() ? 'lr310/cancelProcessing' : 'pm/cancelProcessing'),
      common: () => native('cancelProcess'),
    },
    'cancel upload': {
      page: () => ext().processing.cancelUploadGCode(),
      pm: () => native(fennow() ? 'cancelUploadGcode' : 'pm/cancelUploadGCode'),
      common: () => native('cancelUploadGcode'),
    },
    'stop frame': {
      page: () => sablo() ? native('lr310/stopWalkBorder') : ext().processing.stopWalkBorder(),
      pm: () => ext().frame.end(),
      common: () => native('stopWalkBorder'),
    },
  };

  // Resolved from the start, so orderEnd answers 'done' when no order has been given.
  let running = Promise.resolve('done');
  // Replaced when a held call begins. A release before that hands its tap to ignore, and its
  // promise stays pending.
  let goOn: (tap: () => void) => void = ignore;
  const tap = (origin: Origin, name: OwnTap) => endOf(taps[name][origin]());

  /** Calls back at each share of its work that the call tells. */
  function followProgress(target: unknown, call: (share: number) => void): void {
    for (const [name, value] of Object.entries(target ?? {})) {
      if (name === 'options') followProgress(value, call);
      if (!name.endsWith('Progress') || typeof value !== 'function') continue;
      Object.assign(target as object, {
        // The caller's own callback still runs, and before the share is passed on, so the page has
        // seen the progress by then.
        [name](report: number | { progress?: number }) {
          value(report);
          const progress = typeof report === 'number' ? report : (report.progress ?? 0);
          // Shares come as fractions or percentages: 50 becomes 0.5, and 0.5 stays. Exactly 1 is
          // read as the whole.
          call(progress > 1 ? progress / 100 : progress);
        },
      });
    }
  }

  globalThis.pageSide = {
    async order(origin, name, { autoStart, isLong }) {
      // Adds 300,000 lines of 9 characters, 2.7 million in all.
      const program = isLong ? job + 'G1X50Y20\nG1X50Y30\n'.repeat(150_000) : job;
      if (name === 'job') await QoApi.fileHelper.writeData('task/gcode.txt', program);
      // Kept and not awaited, so the test can act while the order is under way.
      running = endOf(orders[name][origin](autoStart));
    },
    orderEnd: () => running,
    holdAt: ({ call, when }) =>
      new Promise((reached) => {
        // The first of the three that has the method is wrapped; the 'in' test also finds methods
        // of a class.
        const owner = [ext().processor, ext().apis, ext()].find(
          (part) => part && call in part,
        ) as unknown as Record<string, Call>;
        const run = owner[call]!;
        owner[call] = async (...args) => {
          // Put back before the method runs, so only the first call is caught and later ones go
          // straight through.
          owner[call] = run;
          const held = new Promise<() => void>((resolve) => {
            goOn = resolve;
          });
          if (typeof when === 'number') {
            followProgress(args[0], (share) => {
              if (share < when) return;
              reached();
              void held.then((now) => now());
            });
            // Here the call itself is not paused; the tap is what waits for the release.
            return run.apply(owner, args);
          }
          if (when === 'after') {
            const result = await run.apply(owner, args);
            reached();
            // The tap is made before the result goes back, so it falls between the end of this
            // call and the caller's next step.
            (await held)();
            return result;
          }
          reached();
          const now = await held;
          // Started first and tapped right after, without an await between, so the tap meets a
          // call that is already under way.
          const result = run.apply(owner, args);
          now();
          return result;
        };
      }),
    release: (origin, name) => new Promise((resolve) => goOn(() => resolve(tap(origin, name)))),
    tap,
    screen() {
      const { stage, isConnected, lastError: error } = (ext().job as any).state;
      return { stage, isConnected, error, isSilent: ext().processing.isMachineSilent.value };
    },
    async isReached() {
      const { connected, connector, apis } = ext();
      if (!connected || !connector?.isLocalConnected) return false;
      // The flags above can outlive the connection; an answer to a real request can't.
      return apis!.deviceInfo().then(
        () => true,
        () => false,
      );
    },
  };
}
