/*
 * Simulates a film printer by joining a calibration, a print queue, upkeep jobs and a carriage
 * behind one set of switches, reports and request handlers. The parts hold their own progress, and
 * the mode, the busy states and the status are derived from them at each call. Orders that start
 * work are checked against those busy states before they reach a part. Changes of a switch may
 * raise alarms or end or pause a print, and then the new status is announced. The new and the old
 * set of calls share one base and differ in a few paths and methods.
 */
import { simulateCalibration } from '@/sim/machines/film/calibration';
import { createCarriage } from '@/sim/machines/film/motion';
import { PrintQueue } from '@/sim/machines/film/print-queue';
import { createUpkeep } from '@/sim/machines/film/upkeep';
import type { Machine } from '@/sim/machines/machine';
import { readConfigs, takeTime } from '@/sim/machines/operations';
import { command, type MachineCalls, MachineRefusal } from '@/sim/machines/request';
import type { MachineWays } from '@/sim/machines/simulated-model';
import { findBlockingState } from '../printer-core/busy-check';
import { alarmReports } from './alarms/alarm-rows';
import type { FilmBoards } from './definition/boards';
import { busyBlockingTable, busyByAlarm } from './tables/busy-states';
import type { FilmOperation } from './tables/operations';

/** The time from switching on until it takes orders. */
const STARTUP_MS = 3000;

/**
 * The keys are also the default request: a read without kv asks for all of them. A kv may be one
 * name or a list, as flat() evens out the two.
 */
const configs = {
  autoKnifeCut: true,
  isNozzleCompensate: false,
  firstCalibrationCompleted: true,
  printerCali: { version: 1 },
  colorHeadSN: 'C-20411',
  whiteHeadSN: 'W-20388',
  cleanRemindDay: 30,
  fittingRemindDay: 180,
  inkInsufficientEventPost: true,
  wasteTankEventPost: true,
  filmInsufficientEventPost: true,
  filmCollectEventPost: true,
  tempHumidityEventPost: true,
};

/** The busy state that it reports for each kind of motion. */
const busyByMotion: Readonly<Record<string, string>> = {
  head: 'BUSY_HEAD_SHIFT',
  film: 'BUSY_ROASTER_FEED_EJECT',
};

/** The busy state that it reports while an alarm lasts. */
const busyByFault: Readonly<Partial<Record<string, string>>> = {
  ...busyByAlarm,
  WORK_HEAD_ELEMENT_NOT_FOUND: 'BUSY_PRINT_HEAD_DETACH',
  WORK_HEAD_MOVE_EXCEPTION: 'BUSY_MOTION_ERROR',
  WORK_HEAD_HOME_EXCEPTION: 'BUSY_MOTION_ERROR',
};

/** With these alarms the printer also cancels the print. */
const endsPrint = ['RIP_PROCESS_FILE', 'HEATER_INVALID_CONNECTION'];

/** Each alarm has a switch in the panel. The lid has its own. */
const { GAP_OPEN, ...switchedAlarms } = alarmReports;

/**
 * The set drops repeats, for alarms that share a module.
 */
const modules = [...new Set(Object.values(alarmReports).map(({ module }) => module))];
const taskModules = ['PRINT_TASK', 'STATUS_CONTROLLER', 'CALIBRATE', 'FIME_MOVE_SELFTEST'];

/**
 * For a module named twice the later entry wins, so PERIPHERALS ends up with '/device/status' in
 * any case.
 */
const topics = {
  ...Object.fromEntries(modules.map((module) => [module, '/device/alarm'])),
  ...Object.fromEntries(taskModules.map((module) => [module, '/print_task/status'])),
  PERIPHERALS: '/device/status',
};

const accept = command(() => ({}));

export function filmWays(machine: Machine, boards: FilmBoards): MachineWays {
  // The arrow puts the check off until an order comes. It reads queue, upkeep, switches and
  // isStarting, which have no value yet at this line, so it must not run during construction.
  const calibration = simulateCalibration(machine, () => assertReady('calibration'));
  const queue = new PrintQueue(machine, tell);
  const upkeep = createUpkeep(machine, tell);
  const carriage = createCarriage(tell);
  // The calibration reads and changes its own switches.
  const switches: Record<string, boolean | number> = Object.assign(calibration.switches, {
    roaster: true,
    asleep: false,
    otherPhonePrints: false,
    keepsEnded: false,
    /** For so many seconds it reports between two steps of a print that it is idle. */
    rest: 0,
    inkLevel: 80,
    ...Object.fromEntries(Object.keys(switchedAlarms).map((name) => [name, false])),
  });
  let isStarting = false;

  // The first match wins, so a printer that sleeps reports P_SLEEP whatever else goes on. A print
  // that rests between two steps is passed over, and with no calibration or upkeep the mode is
  // then P_IDLE.
  function mode() {
    if (isStarting) return { mode: 'P_STARTUP', subMode: '' };
    if (switches.asleep) return { mode: 'P_SLEEP', subMode: '' };
    if (queue.isAtWork && !queue.isResting)
      return { mode: 'Work', subMode: queue.isPaused ? 'workPause' : 'working' };
    if (calibration.isRunning) return { mode: 'P_CALIBRATIPON', subMode: '' };
    return { mode: upkeep.current?.mode ?? 'P_IDLE', subMode: '' };
  }

  // Unlike the modes, these add up: printing with the lid open gives both BUSY_PRINT and
  // BUSY_GAP_OPEN. A motion without an entry in busyByMotion adds nothing. A state can occur
  // twice, as when both BUSY_MOTION_ERROR alarms are on.
  function busyStates(): string[] {
    return [
      ...(machine.firmware.isBurning ? ['BUSY_UPGRADE'] : []),
      ...(queue.isAtWork && !queue.isResting ? ['BUSY_PRINT'] : []),
      ...(calibration.isRunning ? ['BUSY_CALIBRATE'] : []),
      ...(upkeep.current ? [upkeep.current.busy] : []),
      ...carriage.moving.flatMap((name) => busyByMotion[name] ?? []),
      ...(machine.switches.lidOpen ? ['BUSY_GAP_OPEN'] : []),
      ...(queue.isHeating ? ['BUSY_BAKING_FILM'] : []),
      ...Object.entries(busyByFault).flatMap(([name, state]) => (state && switches[name] ? [state] : [])),
    ];
  }

  const climate = () => ({ temp: 24, humity: 46 });
  // Spreading the string gives one key for each letter, so the five inks share one level: at 80,
  // C, M, Y, K and W all read 80.
  const bottles = () => Object.fromEntries([...'CMYKW'].map((ink) => [ink, switches.inkLevel]));
  const water = () => ({ level: 70 });
  const roaster = () => ({
    connectState: switches.roaster ? 'Connected' : 'Disconnected',
    heatingStatus: Number(queue.isHeating),
    heaterSn: 'R-1029',
    firmware: machine.firmware.version,
  });

  // Number() turns switches into 0 or 1, so an open lid gives a gapState of [1, 0, 0, 0].
  // deviceBusy is narrower than the busy states: an open lid or a moving carriage is listed there
  // but does not set it.
  function status() {
    return {
      curMode: mode(),
      deviceBusy:
        (queue.isAtWork && !queue.isResting) || calibration.isRunning || upkeep.current !== undefined,
      deviceBusyState: { busyDescription: busyStates().join(',') },
      gapState: [Number(machine.switches.lidOpen), 0, 0, 0],
      wasteTankState: Number(switches.SEWAGE_TANK_VALUE_HIGH),
      filmStatus: Number(switches.FILM_VALUE_LOW),
      filmBufferSta: 0,
      filmPosStatus: 0,
      heaterAwMaterialState: Number(queue.isHeating),
      tempHumidty: climate(),
      inkBottle: bottles(),
      waterBottle: water(),
      heater: roaster(),
    };
  }

  // This has to stay a function declaration: it is hoisted, and the queue, the upkeep and the
  // carriage receive it further up.
  function tell(): void {
    // The first changes come while the machine is still being built.
    if (machine.ways) machine.notice('PERIPHERALS', 'VALUE_CHANGE', status());
  }

  const sleepOrWake = (asleep: boolean) =>
    command(() => {
      // A print that rests between two steps still keeps the printer awake, as isResting is not
      // asked here. Waking is not refused.
      if (asleep && queue.isAtWork) throw new MachineRefusal(503, 'the printer is busy');
      machine.setSwitches({ asleep } as object);
      return {};
    });

  const blockingState = (operation: FilmOperation) =>
    findBlockingState(busyStates(), operation, busyBlockingTable);

  /** The machine refuses these orders by itself, even if the app should not have sent them. */
  function assertReady(operation: FilmOperation): void {
    // While it starts or sleeps, each operation is refused, whatever the table says.
    if (isStarting || switches.asleep || blockingState(operation))
      throw new MachineRefusal(503, 'the printer is busy');
  }
  // The operation is looked up in the blocking table, while the name tells upkeep what to run. The
  // two can differ: a self-test is checked as 'deviceSelfCheck' but begun as 'film'.
  const begin = (operation: FilmOperation, name: Parameters<typeof upkeep.begin>[0]) => {
    assertReady(operation);
    return upkeep.begin(name);
  };

  /**
   * During a print, the printer moves film and powder itself. Between two steps it takes such orders. A speed of 0 is a
   * stop.
   */
  function assertNoPrint({ value }: { value?: number }): void {
    // An order without a value is refused during a print too, since undefined is not 0.
    if (queue.isAtWork && !queue.isResting && value !== 0)
      throw new MachineRefusal(503, 'the printer is busy');
  }

  // An action other than 'home' and 'clean' is accepted and changes nothing. A cleaning for the
  // calibration goes to that part, not to upkeep.
  const care: MachineCalls[string] = command((_, { data }) => {
    if (data.action === 'home') return begin('resetPrintHead', 'home');
    if (data.action !== 'clean') return {};
    return data.source === 'calibration' ? calibration.clean() : begin('clean', 'clean');
  });

  // The calls of the calibration come first, so an entry below with the same key would replace one
  // of them. The same holds for the two sets that spread this one.
  const shared: MachineCalls = {
    ...calibration.calls,
    'POST /task/create': command((_, { params }) => queue.create(params)),
    'GET /task/list': () => queue.list(),
    'GET /task/history': () => ({ tasks: queue.history }),
    'GET /task/start': command(async () => {
      // The wait comes before the check, so a printer that falls asleep meanwhile still refuses
      // the print.
      await takeTime(machine);
      assertReady('print');
      return queue.start();
    }),
    'GET /task/rip': command((_, { params }) => queue.takeData(params.taskId, false)),
    'POST /task/upload': command((_, { params }) => queue.takeData(params.taskId, false)),
    'GET /task/transfered': command((_, { params }) => queue.takeData(params.taskId, true)),
    'POST /task/resetWaitCount': command(() => queue.awaitData()),
    'POST /device/sleep': sleepOrWake(true),
    'POST /device/wakeup': sleepOrWake(false),
    'POST /device/selfTest': command(() => begin('deviceSelfCheck', 'film')),
    'GET /device/workingInfo': ({ statistics }) => ({
      timeModeWorking: statistics.worktime,
      timeSystemWork: statistics.standbyTime,
      numWorking: statistics.worktimes,
    }),
    'GET /device/roaster': roaster,
    'POST /motion/always_go': command((_, { data }) => {
      assertNoPrint(data);
      return carriage.go(data);
    }),
    'POST /motion/stop': command(() => {
      // A stop breaks off upkeep only while the head goes home. Other upkeep carries on, and the
      // carriage is stopped in either case.
      if (upkeep.current?.busy === 'BUSY_HEAD_GO_HOME') upkeep.end();
      return carriage.stop();
    }),
    'GET /motion/position': carriage.position,
    'POST /peripheral/work_head': care,
    'POST /peripheral/ink_extraction': command((_, { data }) => {
      // Every action but 'stop' counts as a start and has to pass the readiness check. A stop is
      // taken without one.
      if (data.action !== 'stop') return begin('inkExtraction', 'ink');
      upkeep.end();
      return {};
    }),
    'POST /peripheral/powder_loop': command((_, { data }) => {
      assertNoPrint(data);
      return carriage.feed(`powder ${data.type}`, data.value);
    }),
    'POST /peripheral/fill_light': accept,
    'POST /peripheral/speaker': accept,
    'POST /processing/knifeReset': command(() => begin('cutting', 'knife')),
  };

  return {
    info: {
      printHead: 'I3200-A1',
      // A getter, so the version is read at each access and follows a firmware update. A plain
      // value would keep the one from construction.
      get firmware() {
        const { version } = machine.firmware;
        const names = [...boards.modules, boards.laserService];
        return {
          package_version: version,
          version: Object.fromEntries(names.map((name) => [name, version])),
        };
      },
    },
    configs,
    switches,
    status,
    // The first part with something to tell wins, in the order print, upkeep, calibration, motion.
    // A print with a moving head therefore shows the status of the print.
    phase: () =>
      queue.current?.status.toLowerCase() ??
      upkeep.current?.busy.toLowerCase() ??
      (calibration.isRunning ? 'calibrating' : (carriage.moving[0] ?? 'idle')),
    film: () => queue.film || undefined,
    topics,
    tellsTopics: true,
    // The new value must be in place before this runs, because it is read from the switches and
    // not passed in.
    onSwitch(name) {
      if (name === 'power') {
        // Switching on and switching off both drop the work in hand, as these calls don't ask
        // which way the switch went.
        queue.loseCurrent();
        upkeep.losePower();
        carriage.losePower();
        calibration.interrupt();
        isStarting = machine.switches.power;
        if (isStarting) {
          // No request follows the end of the start-up, so the timer itself announces the new
          // mode. With unref() it does not keep the Node process alive.
          setTimeout(() => {
            isStarting = false;
            tell();
          }, STARTUP_MS).unref();
        }
      }
      if (name === 'lidOpen' && machine.switches.lidOpen) {
        calibration.interrupt();
        machine.report({ ...GAP_OPEN!, info: 0 });
      }
      if (name === 'roaster')
        machine.notice('BOARDS', switches.roaster ? 'CONNECT' : 'DISCONNECT', boards.heater);
      if (name === 'otherPhonePrints' && switches.otherPhonePrints) queue.createElsewhere();
      // Only switching an alarm on reports it. Switching it off shows in the status at the end
      // alone.
      if (switches[name] === true && switchedAlarms[name]) machine.report(switchedAlarms[name]);
      if (switches[name] === true && endsPrint.includes(name)) queue.giveUp();
      // What keeps it from starting a print also pauses the one that it works on.
      if (queue.isPrinting && blockingState('print')) queue.hold();
      // Stands last, so that the notice already shows a print that was given up or paused above.
      tell();
    },
    calls: {
      new: {
        ...shared,
        'GET /device/configs': (_, { data }) =>
          readConfigs(machine, [data.kv ?? Object.keys(configs)].flat()),
        'GET /task/cancel': command((_, { params }) => queue.cancel(params.taskId)),
        'POST /processing/pause': command(() => queue.pause()),
        'POST /processing/stop': command(() => queue.stop()),
        'GET /peripheral/temp_humidity': climate,
        'GET /peripheral/ink_bottle': bottles,
        'GET /peripheral/water_bottle': water,
        'PUT /device/roaster': accept,
      },
      old: {
        ...shared,
        'POST /config/get': (_, { data }) => readConfigs(machine, [data.kv ?? Object.keys(configs)].flat()),
        'POST /task/cancel': command((_, { params }) => queue.cancel(params.taskId)),
        'GET /processing/pause': command(() => queue.pause()),
        'GET /processing/stop': command(() => queue.stop()),
        'POST /peripheral/temp_humidity': climate,
        'POST /peripheral/ink_bottle': bottles,
        'POST /peripheral/water_bottle': water,
        'POST /device/roaster': accept,
      },
    },
  };
}
