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

/** Marks a call that changes something: the machine may be told to refuse those. */
export function command(call: MachineCall): MachineCall {
  return (machine, request) => {
    if (machine.switches.refuses) throw new MachineRefusal(500, 'refused');
    return call(machine, request);
  };
}

/** Settles every call as a reply; only faults of the simulation itself fail. */
export async function replyTo(machine: Machine, call: () => unknown): Promise<MachineReply> {
  if (machine.switches.silent) await new Promise(() => undefined);
  await sleep(machine.switches.answerDelay);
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
  return replyTo(machine, () => {
    if (!calls[name]) throw new MachineRefusal(404, `the machine knows no ${name}`);
    return calls[name](machine, request);
  });
}
