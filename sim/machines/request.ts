import { sleep } from '@/common/timing';
import type { Machine } from './machine';

/** A question or command, however it came to the machine. */
export interface MachineRequest {
  method: string;
  path: string;
  params: Record<string, unknown>;
  // biome-ignore lint/suspicious/noExplicitAny: every call knows its own body
  data: any;
}

export interface MachineReply {
  code: number;
  message: string;
  data?: unknown;
}

export class MachineRefusal extends Error {
  constructor(
    readonly code: number,
    message: string,
    readonly data?: unknown,
  ) {
    super(message);
  }
}

export type MachineCall = (machine: Machine, request: MachineRequest) => unknown;

/** By "METHOD /path". */
export type MachineCalls = Record<string, MachineCall>;

type Test = (request: MachineRequest) => boolean;

const commands = new WeakMap<MachineCall, Test>();

/**
 * Marks a call that changes something: the machine may be told to refuse those. All others are questions, and so are
 * some requests of a call that does both.
 */
export function command(call: MachineCall, isCommand: Test = () => true): MachineCall {
  const refusable: MachineCall = (machine, request) => {
    if (!isCommand(request)) return call(machine, request);
    machine.emit('command', request);
    if (machine.switches.refuses) throw new MachineRefusal(500, 'refused');
    return call(machine, request);
  };
  commands.set(refusable, isCommand);
  return refusable;
}

/** Requests that keep the connection and its transfers going are neither commands nor questions. */
const UPKEEP = /^\/(user|filetransfer\/finish)\b/;

/** Turns the result of every call into a reply, also its refusal. Only faults of the simulation itself fail. */
export async function replyTo(machine: Machine, call: () => unknown): Promise<MachineReply> {
  if (machine.switches.silent) await new Promise(() => undefined);
  await sleep(machine.switches.answerDelay);
  const reply = await settle(call);
  const { answerTravel } = machine.switches;
  if (!answerTravel) return reply;
  const asGiven = structuredClone(reply);
  await sleep(answerTravel);
  return asGiven;
}

async function settle(call: () => unknown): Promise<MachineReply> {
  try {
    return { code: 0, message: 'success', data: await call() };
  } catch (error) {
    if (!(error instanceof MachineRefusal)) throw error;
    return { code: error.code, message: error.message, data: error.data };
  }
}

export function runCall(
  machine: Machine,
  calls: MachineCalls,
  request: MachineRequest,
): Promise<MachineReply> {
  const name = `${request.method} ${request.path}`;
  return replyTo(machine, async () => {
    const { [name]: call } = calls;
    if (!call) throw new MachineRefusal(404, `the machine knows no ${name}`);
    const isQuestion = !commands.get(call)?.(request) && !UPKEEP.test(request.path);
    if (isQuestion && machine.switches.refusesQuestions) throw new MachineRefusal(503, 'busy');
    const answer = await call(machine, request);
    return machine.distort ? machine.distort(name, answer, request) : answer;
  });
}
