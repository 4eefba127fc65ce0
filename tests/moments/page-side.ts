import type { Ext } from '@/ext-framework/contract/ext';
import type { Step } from './machines';
import type { NativeCall } from './native-calls';
import type { Origin, Tap } from './rows';

export type OwnTap = Exclude<Tap, 'others stop' | 'others work'>;
export type OrderName = 'job' | 'start' | 'frame';

interface Screen {
  stage: string;
  isConnected: boolean;
  /** The page says that a command got no answer. */
  isSilent: boolean;
  error: string | null;
}

interface OrderOptions {
  /** The file is several pieces long. */
  isLong: boolean;
  /** The calls that are made before the order. */
  prepare?: readonly NativeCall[];
}

/** Through which interface the user orders and taps. */
export interface Road {
  origin: Origin;
  calls?: readonly NativeCall[];
}

/** What the table does on the page. */
export interface PageSide {
  /** Gives an order, and does not wait for its end. */
  order(road: Road, name: OrderName, options: OrderOptions): Promise<void>;
  /** How the last order has ended. */
  orderEnd(): Promise<string>;
  /** Stops the extension at the step until `release`, which has the user tap as soon as it goes on. */
  holdAt(step: Step): Promise<void>;
  release(road: Road, tap: OwnTap): Promise<string>;
  tap(road: Road, tap: OwnTap): Promise<string>;
  screen(): Screen;
  /** Whether the machine answers on the LAN: a connection may count as alive for a while after its end. */
  isReached(): Promise<boolean>;
}

declare global {
  var pageSide: PageSide;
}

interface Options {
  job: string;
  frame: string;
}

/** Runs on the page, so it uses nothing from around it. */
export function installPageSide({ job, frame }: Options): void {
  type Call = (...args: unknown[]) => Promise<unknown>;
  const ignore = () => undefined;
  const ext = () => globalThis.laser;
  const native = async (...[url, payload = {}]: NativeCall) => {
    const { code, msg, data } = JSON.parse(await globalThis.__orvelBridgeDispatch!(url, payload));
    if (code !== 'SUCCESS') throw { code, message: msg };
    if (data?.msg && data.code !== 0) throw data;
    if (data?.success === 0 || data?.success === false) throw { code: data.failKey, message: data.message };
  };
  const endOf = (running: Promise<unknown>) =>
    running.then(
      () => 'done',
      (error) => `failed: ${error?.code ?? ''} ${error?.message ?? error} ${error?.cause?.message ?? ''}`,
    );

  const processing = () => ext().processing as Ext['processing'];
  const pageCalls: Record<OrderName | OwnTap, () => Promise<unknown>> = {
    job: () => processing().uploadGCode(ignore, ignore, ignore),
    start: () => ext().job!.start(),
    frame: () => processing().startWalkBorder(frame),
    cancel: () => processing().cancelProcess(),
    'cancel upload': () => processing().cancelUploadGCode(),
    'stop frame': () => processing().stopWalkBorder(),
  };
  const machineCalls: typeof pageCalls = {
    ...pageCalls,
    frame: () => ext().frame!.start(frame),
    cancel: () => ext().job!.cancel(),
    'cancel upload': () => ext().job!.cancelUpload(),
    'stop frame': () => ext().frame!.end(),
  };
  const make = async ({ origin, calls }: Road, name: OrderName | OwnTap) => {
    if (calls) for (const call of calls) await native(...call);
    else await (origin === 'page' ? pageCalls : machineCalls)[name]();
  };

  let running = Promise.resolve('done');
  let goOn: (tap: () => void) => void = ignore;
  /** Removes the hold of a moment that was missed, which would stop the next one. */
  let unhold: () => void = ignore;
  const tap = (road: Road, name: OwnTap) => endOf(make(road, name));

  /** Calls back at each progress that the call reports. */
  function followProgress(target: unknown, call: (share: number) => void): void {
    for (const [name, value] of Object.entries(target ?? {})) {
      if (name === 'options') followProgress(value, call);
      if (!name.endsWith('Progress') || typeof value !== 'function') continue;
      Object.assign(target as object, {
        [name](report: number | { progress?: number }) {
          value(report);
          // The phone tells percent.
          call(typeof report === 'number' ? report / 100 : (report.progress ?? 0));
        },
      });
    }
  }

  globalThis.pageSide = {
    async order(road, name, { isLong, prepare = [] }) {
      const program = isLong ? job + 'G1X50Y20\nG1X50Y30\n'.repeat(150_000) : job;
      if (name === 'job') await QoApi.fileHelper.writeData('task/gcode.txt', program);
      for (const call of prepare) await native(...call);
      running = endOf(make(road, name));
    },
    orderEnd: () => running,
    holdAt: ({ call, when }) =>
      new Promise((reached) => {
        unhold();
        const owner = [ext().apis, ext().processor, ext()].find(
          (part) => part && call in part,
        ) as unknown as Record<string, Call>;
        const run = owner[call]!;
        unhold = () => {
          owner[call] = run;
        };
        owner[call] = async (...args) => {
          unhold();
          const held = new Promise<() => void>((resolve) => {
            goOn = resolve;
          });
          if (typeof when === 'number') {
            followProgress(args[0], (share) => {
              if (share < when) return;
              reached();
              void held.then((now) => now());
            });
            return run.apply(owner, args);
          }
          if (when === 'after') {
            const result = await run.apply(owner, args);
            reached();
            (await held)();
            return result;
          }
          reached();
          const now = await held;
          const result = run.apply(owner, args);
          now();
          return result;
        };
      }),
    release: (road, name) => new Promise((resolve) => goOn(() => resolve(tap(road, name)))),
    tap,
    screen() {
      const { state, isMachineSilent } = ext().job!;
      const { stage, isConnected, lastError: error } = state;
      return { stage, isConnected, error, isSilent: isMachineSilent.value };
    },
    async isReached() {
      const { connected, connector, apis } = ext();
      if (!connected || !connector?.isLocalConnected) return false;
      return apis!.deviceInfo().then(
        () => true,
        () => false,
      );
    },
  };
}
