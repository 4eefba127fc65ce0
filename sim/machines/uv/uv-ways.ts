/*
 * Builds the behaviour of a simulated UV printer from its parts: print queue, heads, carriage,
 * image sensor, calibration printer, upkeep, alarms and heat guard. The parts don't know each
 * other; they meet through the callbacks given here and through a few shared variables, from which
 * one mode is derived. Requests arrive through the table of calls and changes of the machine's
 * switches through onSwitch; both act on the parts, which announce their changes back. Whatever
 * begins or ends outside a print then passes through onOccupation, which reports the mode and lets
 * the queue go on. The parts refer to one another before all of them exist, so their callbacks may
 * use a later part only once the building is over.
 */
import { isRecord } from '@/common/records';
import { AttachmentFirmwareId, attachmentContentIds, UvSku } from '@/exts/PV220/model/hardware';
import { OVERHEAT_ALARM_CODE } from '@/exts/PV220/model/limits';
import type { Machine, Report } from '../machine';
import { machineInfo, readConfigs, rename, writeConfigs } from '../operations';
import { command, type MachineCalls, MachineRefusal } from '../request';
import type { MachineWays } from '../simulated-model';
import { accessoryPlatform } from './accessory-platform';
import { Alarms } from './alarms';
import { CalibrationPrinter } from './calibration-printer';
import { type Activity, Carriage, plateTopOf } from './carriage';
import { HeatGuard } from './heat-guard';
import { ImageSensor } from './image-sensor';
import { configs, createFiles, createSwitches } from './new-printer';
import { PrintHeads } from './print-heads';
import { UvPrintQueue, type UvWork } from './print-queue';
import { inkSupply, maintenanceTanks } from './supplies';
import { UvUpkeep } from './upkeep';

/** How long the printer takes from switching on, and from a wake-up, until it accepts orders. */
const STARTUP_MS = 1500;
const WAKE_MS = 150;

/**
 * Idle has an empty action on purpose: onWork then falls back to the way in which the task ended.
 */
const processActions: Readonly<Record<UvWork, string>> = {
  WorkReady: 'ready',
  WorkPlay: 'start',
  WorkPause: 'pause',
  WorkDrying: 'drying',
  Idle: '',
};

/** The attachments, by their switches. */
const attachments = {
  rotary: AttachmentFirmwareId.ROTARY,
  rollStand: AttachmentFirmwareId.ROLLER,
  laminator: AttachmentFirmwareId.LAMINATOR,
} as const;

/**
 * The switches are made from the sku here, but later code reads switches.sku, so a printer can
 * change its model while it runs.
 */
export function uvWays(machine: Machine, sku: number = UvSku.DOUBLE_UV): MachineWays {
  const { firmware } = machine;
  const switches = createSwitches(sku);
  /** The new versions of updated attachments. The others still have that of the printer's delivery. */
  const renewed = new Map<string, string>();
  // The timer is also the flag for starting up: as long as it is set, mode() gives Initial.
  let starting: NodeJS.Timeout | undefined;
  // A session lasts from its start request until finish, cancel or a change of power, even while
  // nothing moves.
  let session: 'Calibration' | 'Measure' | undefined;
  // What the carriage last announced through onActivity; undefined when it does nothing.
  let activity: Activity | undefined;
  // The mode last reported, so that tellMode can leave out repetitions.
  let told = '';

  // The path becomes the module of the report. As it begins with a slash, frameOf sends the info
  // under that path unchanged.
  const tell = (path: string, info: unknown) => machine.notice(`/v1/${path}`, '', info);

  // The first match wins, from what blocks the whole printer down to the print itself. A printer
  // that falls asleep during a measurement is at Sleep, and at Measure again once it has woken up
  // and nothing else goes on. Only when none of this applies does the queue decide, with its
  // resting time shown as Idle.
  function mode(): string {
    if (firmware.isBurning) return 'Upgrade';
    if (starting) return 'Initial';
    if (switches.lowPower) return 'LowPower';
    if (switches.asleep) return 'Sleep';
    // The printer also reports this in the middle of a calibration or measurement.
    if (activity === 'Rest') return 'Idle';
    if (activity) return activity;
    if (upkeep.isCleaning) return 'Clean';
    return session ?? (queue.isResting ? 'Idle' : queue.work);
  }

  // Reports the mode if it has changed, or in any case when forced. The check for machine.ways
  // must come first: during the building mode() would reach for queue and upkeep before they are
  // initialized, which throws.
  function tellMode(isForced = false): void {
    // The first changes come while the machine is still being built.
    if (!machine.ways || (!isForced && told === mode())) return;
    // Remembered before the report goes out, so that a nested call sees it as already told.
    told = mode();
    tell('platform/device/state', { mode: told, taskId: queue.current?.id ?? '' });
  }

  // Derived from mode(), so the four states in which the printer takes no orders follow the same
  // precedence.
  const isAway = () => ['Sleep', 'LowPower', 'Initial', 'Upgrade'].includes(mode());

  // Guards the orders of the parts that receive it. The order decides the answer: a sleeping
  // printer with an open lid refuses with 503 for the sleep, not with 409 for the lid.
  function assertReady(): void {
    if (isAway()) throw new MachineRefusal(503, `the printer is at ${mode()}`);
    if (queue.isAtWork) throw new MachineRefusal(503, 'the printer is printing');
    if (machine.switches.lidOpen) throw new MachineRefusal(409, 'the lid is open');
  }

  /** To be called when the printer begins or ends something other than a print. */
  function onOccupation(): void {
    tellMode();
    // Comes after the report, so that the app learns of the changed mode before a waiting print
    // can change it again.
    queue.begin();
  }

  function start(ms: number): void {
    // A second start replaces the first: woken at 0 ms and again at 100 ms, the printer is ready
    // at 250 ms, not at 150 ms. Without this the older timer would end the startup too early.
    clearTimeout(starting);
    starting = setTimeout(() => {
      // Must be cleared before onOccupation, or mode() would still say Initial and the queue would
      // find the printer occupied.
      starting = undefined;
      onOccupation();
    }, ms);
    // A pending startup must not keep the Node process alive.
    starting.unref();
    tellMode();
  }

  // The queue learns about the rest of the printer only through these callbacks. They read the
  // switches at each call, so a changed duration or plate counts from the next question on.
  const queue = new UvPrintQueue(machine, {
    onWork(work, taskId) {
      // Only the newest entry of the history is looked at, and only if it belongs to this task.
      // Otherwise the status stays empty, which counts as cancelled below.
      const status = queue.history[0]?.id === taskId ? queue.history[0].status : '';
      const ended = status === 'FINISHED' ? 'finish' : 'cancel';
      tellMode();
      // WorkPlay gives start. Idle gives the empty string and so finish or cancel: finish for a
      // task whose newest history entry is FINISHED, cancel for any other.
      tell('platform/device/process', { action: processActions[work] || ended, taskId });
    },
    onTask: (task) => tell('project/task/printing-task-update', { info: { ...task } }),
    // The list can change while the printer is still being built, when there is nobody to tell.
    onList: () => machine.ways && tell('project/task/task-list-update', {}),
    plateTop: () => plateTopOf(switches),
    // The switch is in seconds and the upkeep takes milliseconds: 5 becomes 5000. Zero turns the
    // care off, and an open lid prevents it.
    careForHeads: () =>
      switches.headCare > 0 && !machine.switches.lidOpen && upkeep.care(switches.headCare * 1000),
    dryingMs: () => switches.drying * 1000,
    restMs: () => switches.rest * 1000,
    onRest: () => tellMode(),
    // Wider than the reported mode: an activity of Rest shows as Idle but still occupies the
    // printer, as does cooling down, which has no mode of its own.
    isOccupied: (): boolean =>
      Boolean(session || activity) || upkeep.isCleaning || heat.isCooling || isAway(),
  });
  // The number of heads is a function because the sku switch can change it later.
  const heads = new PrintHeads(machine, () => (switches.sku === UvSku.SINGLE_UV ? 1 : 2));
  // The film is asked for at the time of a photograph; calibrationPrinter is declared only below.
  const sensor = new ImageSensor(machine, switches, () => calibrationPrinter.film !== undefined);
  const calibrationPrinter = new CalibrationPrinter(machine, {
    tell,
    assertReady,
    isCalibrating: () => session === 'Calibration',
  });
  const carriage = new Carriage(machine, switches, {
    tell,
    assertReady,
    photograph: (...scan) => sensor.photograph(...scan),
    // The activity is stored first, since onOccupation derives the mode from it.
    onActivity(next) {
      activity = next;
      onOccupation();
    },
  });
  const upkeep = new UvUpkeep(machine, heads, { tell, assertReady, onCleaning: onOccupation });
  const alarms = new Alarms((list) => tell('platform/device/alarm', list));
  const heat = new HeatGuard(machine, heads, alarms, {
    tell,
    onOverheat: () => queue.pause(),
    isPrinting: () => queue.work === 'WorkPlay',
    onCooled: () => queue.begin(),
  });

  // Pairs of firmware id and version for the attachments whose switch is on. An attachment that
  // was never renewed has the version of the machine's model, whatever the printer itself has been
  // updated to.
  const pluggedOn = () =>
    Object.entries(attachments)
      .filter(([name]) => switches[name as keyof typeof attachments])
      .map(([, id]) => [id, renewed.get(id) ?? machine.model.firmware] as const);
  // Makes the handler for a request that begins or ends a session. Only a beginning is refused
  // during a print; an end is accepted at any time, also without a session. onSet runs after the
  // session has changed but before the mode is reported, so the report already includes what onSet
  // started.
  const setSession = (next: typeof session, onSet = () => {}) =>
    command(() => {
      if (next && queue.isAtWork) throw new MachineRefusal(503, 'the printer is printing');
      session = next;
      onSet();
      onOccupation();
      return {};
    });
  const doors = () => [
    { type: 1, status: switches.frontDoorOpen },
    { type: 2, status: switches.rearDoorOpen },
  ];
  const peripherals = () => ({
    pallet: switches.plate,
    lid: machine.switches.lidOpen,
    doors: doors(),
    filter: switches.filter,
  });
  const climate = () => ({ temp: 24, humity: 46 });
  const info = () => machineInfo(machine);

  const calls: MachineCalls = {
    'GET /device/machineInfo': info,
    'GET /platform/device/machine-info': info,
    'PUT /platform/device/machine-info/name': command((_, { data }) => rename(machine, data.deviceName)),
    'GET /platform/device/config': (_, { data }) =>
      readConfigs(machine, [data.kv ?? Object.keys(configs)].flat()),
    'PUT /platform/device/config': command((_, { data }) => writeConfigs(machine, data)),
    'GET /project/config/all': () => machine.configs,
    'POST /platform/device/state/sync': () => {
      // Forced, because the app asks for the state even if it hasn't changed since the last
      // report.
      tellMode(true);
      alarms.repeat();
      return {};
    },
    'GET /platform/wifi/connected-info': () => ({ ip: machine.address, mac_addr: info().mac }),
    'POST /platform/device/upgrade': command((_, { data }) => firmware.burn(data.filename)),
    'GET /project/process/statistics': () => ({
      ...readConfigs(machine, ['processTotalTime']),
      timeSystemWork: 360_000,
      numOfflineWorking: 2,
      numOnlineWorking: 10,
    }),
    'GET /project/device/peripheral-status': peripherals,
    'GET /project/device-extensions/config': () => ({ gratingExists: true }),
    'GET /project/device/ink-tank': () => inkSupply(switches),
    'GET /project/device/maintenance-tank': () => maintenanceTanks(switches),
    'GET /project/device/printer-head-param': () => ({ printer_head_param: heads.report() }),
    'GET /project/device/temp-humity': climate,
    'GET /project/sleep-wakeup': command(() => {
      // Both are cleared together, as either of them alone would keep mode() from becoming ready.
      machine.setSwitches({ asleep: false, lowPower: false } as object);
      return {};
    }),
    'GET /project/enter-low-power': command(() => {
      machine.setSwitches({ lowPower: true } as object);
      return {};
    }),
    'POST /project/measure/start': setSession('Measure'),
    'POST /project/measure/finish': setSession(undefined),
    'POST /project/measure/cancel': setSession(undefined),
    'POST /project/calibration/start': setSession('Calibration'),
    'POST /project/calibration/finish': setSession(undefined, () => carriage.returnHome()),
    'POST /project/calibration/cancel': command((...request) => {
      // Everything is stopped before the session ends, because its end lets the queue begin. The
      // handler made by setSession then gives the answer.
      carriage.stop();
      calibrationPrinter.interrupt();
      upkeep.interrupt();
      return setSession(undefined)(...request);
    }),
    ...accessoryPlatform(tell),
    ...queue.calls,
    ...carriage.calls,
    // Stops everything that moves the head, also a print.
    'POST /project/control/stop-move': command(() => {
      queue.pause();
      return carriage.stop();
    }),
    ...sensor.calls,
    ...calibrationPrinter.calls,
    ...upkeep.calls,
    ...heat.calls,
  };

  // Runs when the power goes off and when it comes on, and leaves no movement, session or heating
  // from before. Only switching on begins a startup.
  function onPower(): void {
    const { power } = machine.switches;
    carriage.stop();
    calibrationPrinter.interrupt();
    upkeep.interrupt();
    heat.losePower();
    queue.losePower();
    session = undefined;
    if (power) start(STARTUP_MS);
  }

  // Both reports are sent whichever supply has changed.
  const supplies = () => {
    tell('project/peripheral/ink_tank_status', inkSupply(switches));
    tell('project/peripheral/waste_tank_status', maintenanceTanks(switches));
  };
  const plugged = () => tell('project/accessory/status', {});
  // What follows when one of the printer's own switches changes. A switch without an entry, such
  // as drying, is just read when it is needed.
  const onOwnSwitch: Partial<Record<keyof typeof switches, () => void>> = {
    plate: () => tell('project/peripheral/pallet', { state: switches.plate }),
    filter: () => tell('project/peripheral/filter', { state: switches.filter }),
    inkLevel: supplies,
    cyanMissing: supplies,
    wasteFull: supplies,
    wasteMissing: supplies,
    rotary: plugged,
    rollStand: plugged,
    laminator: plugged,
    sku: plugged,
    headTemp: () => {
      // The temperature must be set first, since the report and the heat check both come from the
      // heads.
      heads.set(switches.headTemp);
      tell('project/peripheral/ink_road_status', heads.report());
      heat.check();
    },
    // Falling asleep is reported at once, but waking leads through Initial for WAKE_MS. If low
    // power ends at the same time, start is called twice and one timer remains.
    asleep: () => (switches.asleep ? tellMode() : start(WAKE_MS)),
    lowPower: () => (switches.lowPower ? tellMode() : start(WAKE_MS)),
    newFromBox: () => {
      // The switch is the opposite of the flags: a printer new from the box has its three
      // calibrations incomplete and stands at guide step 0. Switching back restores the step of
      // the delivery.
      const isSetUp = !switches.newFromBox;
      const flags = { initCaliComplete: isSetUp, cisAlignCaliComplete: isSetUp, printCaliComplete: isSetUp };
      writeConfigs(machine, { ...flags, guideStep: isSetUp ? configs.guideStep : 0 });
    },
    otherPhonePrints: () => switches.otherPhonePrints && queue.createElsewhere(),
    alarm: () => {
      // The switch holds one alarm, so earlier ones give way to it. The overheat alarm is left
      // alone because the heat guard manages it.
      for (const code of alarms.codes) if (code !== OVERHEAT_ALARM_CODE) alarms.set(code);
      if (switches.alarm) alarms.set(switches.alarm, '');
    },
  };

  return {
    info: {
      // Getters, so that each reading shows the present model and attachments instead of those at
      // the building.
      get sku() {
        return switches.sku;
      },
      get firmware() {
        const { version } = firmware;
        const modules = pluggedOn().map(([id, appVersion]) => ({
          name: attachmentContentIds[id],
          appVersion,
        }));
        return { package_version: version, version, modules };
      },
    },
    get parts() {
      return Object.fromEntries(pluggedOn());
    },
    renewPart: (part, version) => void renewed.set(part, version),
    configs,
    switches,
    files: createFiles(),
    status: () => ({ mode: mode(), ...peripherals() }),
    phase: () => mode().toLowerCase(),
    film: () => queue.film || calibrationPrinter.film,
    calls: { new: calls },
    // Turns a report into the message for the app, keyed by path, or into undefined if the app
    // gets none. The info is called told here and hides the outer variable of that name.
    frameOf({ module, type, info: told }: Report) {
      if (module.startsWith('/')) return { [module]: told };
      if (module === 'ACCESSORIES' || module === 'BOARDS')
        return { '/v1/project/accessory/message': { info: told } };
      const isState = module === 'STATUS_CONTROLLER' && type === 'MODE_CHANGE';
      // The mode in the report is ignored in favour of the printer's own, which also knows
      // sessions and sleep.
      return isState && isRecord(told) ? { '/v1/platform/device/state': { mode: mode() } } : undefined;
    },
    // The present state under the paths of the reports, put together at each call rather than
    // kept.
    lastReports: () => ({
      '/v1/platform/device/machine-info': info(),
      '/v1/platform/device/state': { mode: mode(), taskId: queue.current?.id ?? '' },
      '/v1/platform/wifi/info': { ipAddress: machine.address },
      '/v1/project/device/info': {
        ...inkSupplyOfCloud(inkSupply(switches)),
        moisture_tanks: maintenanceTanks(switches).moisturizing,
        waste_tank: maintenanceTanks(switches).waste,
        temp_humidity: climate(),
        printer_head_param: heads.report(),
      },
    }),
    onSwitch(name) {
      if (name === 'power') onPower();
      if (name === 'lidOpen') {
        const { lidOpen } = machine.switches;
        tell('project/peripheral/lid', { state: lidOpen });
        // Closing the lid is only reported. Opening it also pauses the print and stops whatever
        // else moves.
        if (!lidOpen) return;
        queue.pause();
        carriage.stop();
        calibrationPrinter.interrupt();
        upkeep.interrupt();
      }
      // Comes last and does nothing for power and lidOpen, which have no entry in the table.
      onOwnSwitch[name as keyof typeof switches]?.();
    },
  };
}

/**
 * Joins the two ink roads into one list, the first road in front, and marks each tank with its
 * route, 0 or 1.
 */
const inkSupplyOfCloud = ({ inkRoad1, inkRoad2 }: ReturnType<typeof inkSupply>) => ({
  ink_tanks: [
    ...inkRoad1.map((tank) => ({ ...tank, route: 0 })),
    ...inkRoad2.map((tank) => ({ ...tank, route: 1 })),
  ],
});
