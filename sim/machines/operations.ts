import { isRecord } from '@/common/records';
import { sleep } from '@/common/timing';
import type { Program } from './job-package';
import { assertInReach } from './laser-reach';
import type { Machine } from './machine';
import { MachineRefusal } from './request';

/* What the machines can do, independent of the protocol. Each protocol maps its own calls to these functions. */

export function machineInfo(machine: Machine) {
  const { model, name, address, usbAddress, wifi, switches, statistics, firmware, ways } = machine;
  const { deviceCode, sn } = model;
  const ip = switches.lan ? address : '';
  return {
    deviceName: name,
    deviceCode,
    machineType: deviceCode,
    machineSubType: '001',
    sn,
    mac: `02:00:00:00:00:${sn.slice(-2)}`,
    ip: { 'wlan0-ip': ip, 'usb0-ip': switches.usb ? usbAddress : '', 'eth0-0-ip': '' },
    wlan: { ssid: wifi, ip },
    firmware: { package_version: firmware.version },
    cameraConfig: { type: 0 },
    sku: 'SIM',
    hardwareVersion: 1,
    ...statistics,
    ...ways.info,
  };
}

export function rename(machine: Machine, deviceName: unknown): void {
  if (typeof deviceName !== 'string' || !deviceName.trim()) throw new MachineRefusal(400, 'no name');
  machine.name = deviceName;
  machine.notice('MACHINE_INFO', 'VALUE_CHANGE', { deviceName });
}

const SUB_MODES = { ready: 'workReady', heating: 'heating', running: 'working', paused: 'workPause' };

export function runningStatus({ job, switches, firmware, ways, mode }: Machine): object {
  if (firmware.isBurning) {
    const curMode = { mode: 'P_UPGRADE', subMode: '', desc: '' };
    return { curMode, deviceBusyState: { busyDescription: 'BUSY_UPGRADE' } };
  }
  if (ways.status) return ways.status();
  const { phase, current } = job;
  const desc = current?.kind === 'frame' ? 'frame' : '';
  const curMode =
    phase === 'idle' || phase === 'done'
      ? { mode: phase === 'idle' ? mode : 'P_WORK_DONE', subMode: '', desc }
      : { mode: 'Work', subMode: SUB_MODES[phase], desc };
  return { curMode, taskId: current?.taskId ?? '', gapState: [Number(switches.lidOpen)] };
}

export function progress({ job }: Machine) {
  return {
    time: Math.round(job.elapsed / 1000),
    progress: Math.round(job.progress * 100),
    taskId: job.current?.taskId ?? '',
  };
}

/** The requested settings, as far as the machine has them. */
export function readConfigs(machine: Machine, keys: string[] = Object.keys(machine.configs)) {
  const { configs, former, switches } = machine;
  const tell = (key: string) => {
    const old = switches.settingsDelay ? former.get(key) : undefined;
    return old && Date.now() < old.until ? old.value : configs[key];
  };
  return Object.fromEntries(keys.filter((key) => key in configs).map((key) => [key, tell(key)]));
}

/** A machine accepts all values, but only stores those of settings that it has. */
export function writeConfigs(machine: Machine, values: unknown): void {
  if (!isRecord(values)) throw new MachineRefusal(400, 'no values');
  const kept = Object.fromEntries(Object.entries(values).filter(([name]) => name in machine.configs));
  const until = Date.now() + machine.switches.settingsDelay;
  for (const name of Object.keys(kept)) machine.former.set(name, { value: machine.configs[name], until });
  Object.assign(machine.configs, kept);
  if (!machine.switches.quiet) machine.notice('DEVICE_CONFIG', 'VALUE_CHANGE', kept);
}

function lidState({ model: { lidSensors = [] }, switches }: Machine) {
  const state = switches.lidOpen ? 'on' : 'off';
  return { state, ...Object.fromEntries(lidSensors.map((sensor) => [`state${sensor}`, state])) };
}

export function peripheral(machine: Machine, type: unknown) {
  const { switches } = machine;
  const state = (isOn: boolean) => ({ state: isOn ? 'on' : 'off' });
  switch (type) {
    case 'ext_purifier':
      return { exist: machine.accessories.isPurifierLinked };
    case 'gap':
      return lidState(machine);
    case 'machine_lock':
      return state(switches.keyInserted);
    case 'emergency_stop':
      return state(switches.emergencyStop);
    case 'ntc':
      return { blue: 25 };
    default:
      throw new MachineRefusal(404, `no peripheral ${type}`);
  }
}

/** The runs that were started on the machine itself and from an app. */
export function workingInfo({ statistics }: Machine) {
  return { ...statistics, numOfflineWorking: 0, numOnlineWorking: statistics.worktimes };
}

export interface JobOrder {
  gcodeType?: string;
  autoStart?: unknown;
  loopPrint?: unknown;
  taskId?: string;
}

async function loadProgram({ files, ways }: Machine, path: string): Promise<Program> {
  const program = await files.load(path);
  if (ways.reach) assertInReach(program, ways.reach, ways.height?.());
  return program;
}

/** Waits as long as the machine takes until it begins an order. */
export async function takeTime(machine: Machine): Promise<void> {
  const { switches, outages } = machine;
  if (switches.orderDelay) await sleep(switches.orderDelay);
  if (machine.outages !== outages) throw new MachineRefusal(503, 'lost with the power');
}

/** Carries out an order, which some machines confirm before they begin. */
export async function carryOut(
  machine: Machine,
  begin: () => unknown,
  answersFirst = machine.switches.answersFirst,
): Promise<unknown> {
  const begun = takeTime(machine).then(begin);
  if (!answersFirst || !machine.switches.orderDelay) return begun;
  begun.catch((error) => console.warn(`[${machine.name}]`, error.message));
  return {};
}

/** Prepares a program that has arrived as the next job, and starts it if the app wants that. */
export async function prepareJob(machine: Machine, path: string, order: JobOrder): Promise<void> {
  const { job, switches } = machine;
  assertFree(machine);
  const { stops } = job;
  const program = await loadProgram(machine, path);
  // Meanwhile the user may have changed his mind. A slow machine loses a stop that arrives before it begins.
  if (!switches.orderDelay && job.stops !== stops) throw new MachineRefusal(409, 'stopped before the start');
  await carryOut(machine, () => takeJob(machine, program, order));
}

function takeJob(machine: Machine, program: Program, order: JobOrder): void {
  const { job } = machine;
  // Meanwhile another app may have been faster.
  assertFree(machine);
  machine.program = program;
  const isFrame = order.gcodeType?.startsWith('frame');
  // A job may wait until everything is in place, but a frame may not.
  if (isFrame) assertInPlace(machine);
  const { taskId = '' } = order;
  if (!isFrame) writeConfigs(machine, { taskId });
  job.prepare(
    isFrame
      ? { kind: 'frame', loops: isOn(order.loopPrint) }
      : { kind: 'processing', taskId, warmsUp: machine.configs.needPreheat === true },
  );
  if (isOn(order.autoStart)) startJob(machine);
}

/** Replaces the outline of the running frame. If the frame has ended by then, this begins another one. */
export async function replaceFrame(machine: Machine, path: string, { loopPrint }: JobOrder): Promise<void> {
  const { job } = machine;
  if (job.current?.kind !== 'frame' || job.phase === 'idle') {
    return prepareJob(machine, path, { gcodeType: 'frame', autoStart: 1, loopPrint });
  }
  const program = await loadProgram(machine, path);
  if (job.current?.kind !== 'frame') return;
  machine.program = program;
  job.begin(isOn(loopPrint));
}

export async function takeStart(machine: Machine): Promise<void> {
  if (machine.switches.answersFirst) assertStartable(machine);
  await carryOut(machine, () => startJob(machine));
}

function assertStartable(machine: Machine): void {
  const { phase } = machine.job;
  if (phase !== 'ready' && phase !== 'paused') throw new MachineRefusal(409, 'nothing to start');
  assertInPlace(machine);
}

function startJob(machine: Machine): void {
  assertStartable(machine);
  machine.job.start();
}

function assertInPlace({ obstacle }: Machine): void {
  if (obstacle) throw new MachineRefusal(409, 'the machine is not ready to start', { info: obstacle });
}

/** Answers whether a loss of power has broken off a job, and resumes it or gives it up. */
export function powerResume(machine: Machine, action: unknown): object {
  const { interrupted, job } = machine;
  if (action === 'query' || !interrupted) return { status: interrupted !== undefined };
  machine.interrupted = undefined;
  if (action === 'start') job.resume(interrupted.job, interrupted.worked);
  return {};
}

export function pauseJob(machine: Machine): void {
  if (machine.job.phase !== 'running') throw new MachineRefusal(409, 'nothing to pause');
  halt(machine, 'pause');
}

export function halt(machine: Machine, how: 'pause' | 'stop'): void {
  const { job } = machine;
  // A step that has ended by then leaves nothing to halt, and the next one follows.
  if (job.phase === 'running') leaveOff(machine, () => job.phase !== 'idle' && job[how]());
  else job[how]();
}

/** Ends something, possibly later than the machine confirms it. */
export function leaveOff({ switches }: Machine, rest: () => void): void {
  if (switches.haltDelay) setTimeout(rest, switches.haltDelay);
  else rest();
}

export function assertFree({ job, firmware, isInMode, mode, switches }: Machine): void {
  if (isInMode) throw new MachineRefusal(503, `device is in ${mode}`);
  if (firmware.isBurning) throw new MachineRefusal(503, 'device is upgrading');
  const hasJob = switches.oneJob
    ? !['idle', 'done'].includes(job.phase)
    : job.isBusy && job.current?.kind === 'processing';
  if (hasJob) throw new MachineRefusal(503, 'device is busy');
}

const isOn = (flag: unknown) => Number(flag) === 1;
