import { describe, expect, test } from 'vitest';
import * as z from 'zod';
import { sleep } from '@/common/timing';
import { initBridgeRpc } from '@/main/device-src-bridge/core/bridge-rpc';
import { type BridgeEndpoint, endpointRegistry } from '@/main/device-src-bridge/core/registry';
import type { MachineRequest } from '@/sim/machines/request';
import type { PageAnswer } from '@/sim/phone/call';
import { startNativeScreens } from './harness/native-screens';

/*
 * Makes every native call on a machine that refuses. A call that needs a command must not report success, and one that needs
 * an answer must not assume it.
 */

initBridgeRpc();
const { phone, page, machineOf, ask, connect } = await startNativeScreens({ speed: 20 });

const path = 'M10 20L60 20L60 50L10 50Z';
const program = 'G90\nG0X10Y10\nG1X20Y10S100F600\n';
const displays = [{ id: 'a', type: 'PATH', x: 10, y: 20, width: 50, height: 30, path }];
const project = { canvasId: 'one', canvas: [{ id: 'one', displays }] };
await phone.files.write('design.vyx', JSON.stringify(project));
await phone.files.write('task/gcode.txt', program);

/**
 * Parameters with a useful value, by their names. They are also given where they are optional; without a value here, a
 * sample is made.
 */
const given: Readonly<Record<string, unknown>> = {
  vyxPath: '/AppData/design.vyx',
  canvasId: 'one',
  gcode: program,
  gcodePath: 'task/gcode.txt',
  source: path,
  kv: { beepEnable: true },
  autoStart: undefined,
};

interface JsonSchema {
  type?: string | string[];
  enum?: unknown[];
  const?: unknown;
  anyOf?: JsonSchema[];
  minimum?: number;
  required?: string[];
  properties?: Record<string, JsonSchema>;
}

const byType: Readonly<Record<string, unknown>> = { string: 'text', boolean: true, array: [] };

/** A payload that the endpoint takes. */
function payloadOf({ request }: BridgeEndpoint): unknown {
  const sample = (schema: JsonSchema): unknown => {
    const {
      type,
      enum: values = [schema.const],
      anyOf,
      minimum = 1,
      properties = {},
      required = [],
    } = schema;
    if (anyOf) return sample(anyOf[0]!);
    if (values[0] !== undefined) return values[0];
    const [kind = ''] = [type].flat();
    if (kind in byType) return byType[kind];
    if (kind === 'number' || kind === 'integer') return Math.max(1, minimum);
    const names = Object.keys(properties).filter((name) => name in given || required.includes(name));
    return Object.fromEntries(names.map((name) => [name, given[name] ?? sample(properties[name]!)]));
  };
  return sample(z.toJSONSchema(request, { io: 'input', unrepresentable: 'any' }) as JsonSchema);
}

/** These end the connection, or have nothing to do with a machine. */
const OTHERS =
  /^(ble|demo|connectExt|reconnect|closeConnect|disconnect|clearDevice|loadExt|scan|stopScan|switchLanguage)/i;

interface Line {
  sn: string;
  /** The calls that are made for this machine, besides those for all machines. */
  families: string[];
  /** The calls for its job, where the machine is one that burns. */
  pause?: string;
  cancel?: string;
}

const job = { pause: 'pm/pauseProcessing', cancel: 'pm/cancelProcessing' };

const lines: Line[] = [
  { sn: 'LR320SIM0001', families: ['lr'], ...job },
  // This machine's firmware speaks the old protocol.
  { sn: 'LR390SIM0091', families: ['lr'], ...job },
  { sn: 'LR310SIM0008', families: ['lr', 'lr310'], ...job },
  {
    sn: 'HN690SIM0020',
    families: ['lr', 'fennowm'],
    pause: 'fennowm/pauseProcessing',
    cancel: 'fennowm/cancelProcess',
  },
  { sn: 'CM420SIM0042', families: ['cm420'], ...job },
  { sn: 'PV210SIM0030', families: ['pv'] },
  { sn: 'PV220SIM0022', families: ['pv'] },
  { sn: 'EW550SIM0010', families: ['ew'] },
];

/** Questions to accessories, and the one for the height of a head, are sent like commands. */
const isQuestion = ({ data }: MachineRequest) =>
  data.action === 'coord' || /M90(98|33)/.test(data.command ?? atob(data.data_b64 ?? ''));

async function open({ sn, families }: Line) {
  const machine = machineOf(sn);
  const calls = [...endpointRegistry.values()].filter(({ url }) => {
    const [family, name] = url.split('/');
    return !OTHERS.test(url) && (!name || ['pm', ...families].includes(family!));
  });
  if (machine.model.protocol) await connect(sn);
  else await ask('connectExtSimple', { id: machine.model.cloudId });
  await expect.poll(async () => (await ask('deviceInfo')).data).toMatchObject({ snCode: sn });

  let commands: string[] = [];
  machine.on('command', (request) => {
    const { method, path: url, params, data } = request;
    if (isQuestion(request)) return;
    commands.push(`${method} ${url} ${JSON.stringify({ ...params, ...data }).slice(0, 120)}`);
  });
  /** Makes a call. Answers what it returns, and the commands that the machine got meanwhile. */
  async function call(endpoint: BridgeEndpoint) {
    commands = [];
    const answer = await page.evaluate(
      ([url, payload]) => globalThis.__orvelBridgeDispatch!(url as string, payload),
      [endpoint.url, payloadOf(endpoint)] as const,
    );
    return { ...(JSON.parse(answer) as PageAnswer), commands };
  }
  return { machine, calls, call };
}

/** A call has failed when it says so, or when that field of its answer does which reports the result. */
function isSuccess({ code, data }: PageAnswer): boolean {
  const answer = Object(data);
  const fields = ['success', 'accepted', 'ok', 'isDone', 'replaced', 'cancelled', 'subscribed'];
  const told = fields.find((name) => name in answer);
  const isFailure = (told && !answer[told]) || (typeof answer.code === 'number' && answer.code < 0);
  return code === 'SUCCESS' && !isFailure;
}

/**
 * These calls report their end later, as a message or a push, or answer null instead of a result, or their result doesn't
 * matter.
 */
const TOLD_LATER = [
  'pv/startRipProcessForKws',
  'pv/inkGuide/startWhiteInkCycle',
  'pv/enterLowPower',
  'pv/scanAlign/cancel',
  'pv/printCali/cancel',
  'pv/initCali/cancel',
];

/** Commands that begin a job, move a head or replace a file, on any machine. */
const RISKS = [
  /"autoStart":"?[1t]|(go_?to|auto_start|_motion)"|"action":"(start|resume)"/i,
  /\/(home|absolute-move|relative-move|task\/(create|start)|scan\/start|clean|cnc\/cmd|font) /,
  // All files but those of jobs.
  /"filetype":(?!1,)/,
];

/** These calls end a job or a frame. The machine has reported to be at rest, so a refused stop had nothing left to end. */
const DONE_AT_REST =
  /^(lr\/(calib(V2)?CancelEngraving|focusCancel)|(\w+\/)?(stopWalkBorder|cancelProcess(ing(AfterFlame)?)?)|pv\/cancelUploadRipSource)$/;

/** After these calls the machine is gone, and the others would not reach it any more. */
const LEAVES = /configWifi|resetFactory|clearDeviceData|enterLowPower|FirmwareUpdate$|updateFirmware$/;

/** These calls may move a head while the lid is open: frames, and what the user does with his hands in the machine. */
const ALLOWED = [
  /walkBorder$/i,
  /^lr\/(calib|focus|consistency|setPowerResume$|mdStartProcess$)/,
  /^lr310\/(initOrigin|setThickness)$/,
  /^fennowm\/moveGoTo$/,
  /^cm420\/(accurateMeasure|selfRepair|setBack|take|fetch|setCamera|gotoPosition|home|startCalibration)/,
  /^ew\/(startVacuum|setAutoStart)/,
];

describe.each(lines)('$sn', (line) => {
  test.runIf(line.pause)('is paused and stopped while it answers no question', async () => {
    const { machine } = await open(line);
    machine.program = { motion: program };
    machine.job.prepare({ kind: 'processing', taskId: 't1' });
    machine.pressButton();
    await expect.poll(async () => (await ask('currentStatus')).data).toEqual({ status: 'START_PROCESS' });
    machine.setSwitches({ refusesQuestions: true });
    await ask(line.pause!);
    expect(machine.job.phase).toBe('paused');
    await ask(line.cancel!);
    expect(machine.job.phase).toBe('idle');
    machine.setSwitches({ refusesQuestions: false });
  });

  test('reports each refused command as a failure', async () => {
    const { machine, calls, call } = await open(line);
    machine.setSwitches({ refuses: true });
    const wrong: unknown[] = [];
    for (const endpoint of calls) {
      if (TOLD_LATER.includes(endpoint.url) || DONE_AT_REST.test(endpoint.url)) continue;
      const answer = await call(endpoint);
      let isRight = !isSuccess(answer) || !answer.commands.length;
      // An earlier call may have repeated its command in between.
      for (let again = 0; again < 5 && !isRight; again++) {
        await sleep(50 * again);
        const next = await call(endpoint);
        isRight = isSuccess(next) && !next.commands.length;
      }
      if (!isRight) wrong.push({ url: endpoint.url, ...answer });
    }
    machine.setSwitches({ refuses: false });
    expect(wrong).toEqual([]);
  });

  test('begins nothing while it answers no question and its lid is open', async () => {
    const { machine, calls, call } = await open(line);
    machine.setSwitches({ lidOpen: true });
    await expect.poll(async () => (await ask('connected')).data).toEqual({ connected: true });
    machine.setSwitches({ refusesQuestions: true });
    const wrong: unknown[] = [];
    for (const endpoint of calls) {
      if ([LEAVES, ...ALLOWED].some((names) => names.test(endpoint.url))) continue;
      const commands = (await call(endpoint)).commands.filter((command) =>
        RISKS.some((risk) => risk.test(command)),
      );
      if (commands.length) wrong.push({ url: endpoint.url, commands });
    }
    machine.setSwitches({ refusesQuestions: false, lidOpen: false });
    expect(wrong).toEqual([]);
  });
});
