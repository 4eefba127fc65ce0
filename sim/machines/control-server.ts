/*
 * Serves the state of simulated machines over HTTP and lets a caller act on them. A request passes
 * an origin check first, then gets either the fixed page or a JSON reply chosen by the pieces of
 * its path. A POST runs an entry of the table of actions, waits for the machine and is then
 * answered with a fresh snapshot. The machines passed in hold the state, so nothing is remembered
 * here between requests. An undefined reply means "not found" and becomes a 404.
 */
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { text } from 'node:stream/consumers';
import { isLocalOrigin } from '../loopback';
import { controlPage } from './control-page';
import type { SimulatedMachine } from './simulated-machine';
import { workpieceOf } from './workpiece';

/** The port of the machines' page, on the phone's address. */
export const MACHINES_PORT = 9700;

export interface ControlServer {
  url: string;
  stop(): Promise<void>;
}

/** A machine as its page and the tests see it. */
export function snapshot(machine: SimulatedMachine) {
  const { model, name, address, usbAddress, job, admission, connections, program, burnt, ways } = machine;
  // A machine without this way yields undefined, and progress then comes from its job.
  const film = ways.film?.();
  return {
    sn: model.sn,
    id: model.cloudId,
    name,
    address,
    usbAddress,
    protocol: model.protocol,
    firmware: machine.firmware.version,
    accessories: machine.accessories.summary,
    phase: machine.firmware.isBurning ? 'burning firmware' : (ways.phase?.() ?? job.phase),
    job: job.current,
    progress: film?.share ?? job.progress,
    isWaitingForButton: admission.isWaitingForButton,
    /** Open sockets of apps. */
    connections,
    hasProgram: program !== undefined,
    /** How much of the last job is burnt. */
    burnt: burnt && (burnt.job === job.current ? job.progress : burnt.progress),
    film: film?.id,
    switches: machine.allSwitches,
  };
}

/** What a person or a test does to a machine, by "POST /machines/<sn>/<action>". */
const actions: Record<string, (machine: SimulatedMachine, body: never) => unknown> = {
  // The body is typed as never, which lets each entry declare the shape it expects.
  switches: (machine, changes: Partial<SimulatedMachine['switches']>) => machine.setSwitches(changes),
  button: (machine) => machine.pressButton(),
  forget: (machine) => machine.admission.forgetUsers(),
  expire: (machine) => machine.admission.endSessions(),
  /** Makes the machine send any report, such as an alarm. */
  report: (machine, report: Parameters<SimulatedMachine['report']>[0]) => machine.report(report),
};

async function answer(machines: readonly SimulatedMachine[], request: IncomingMessage): Promise<unknown> {
  // "/machines/A1/button" splits into '', 'machines', 'A1' and 'button'; a missing action becomes
  // ''.
  const [, root, sn, action = ''] = (request.url ?? '').split('/');
  if (root !== 'machines') return undefined;
  if (!sn) return machines.map(snapshot);
  const machine = machines.find(({ model }) => model.sn === sn);
  if (!machine) return undefined;
  if (action === 'program') return machine.program ?? {};
  if (action === 'film') return machine.ways.film?.();
  if (action === 'workpiece') return machine.burnt && workpieceOf(machine.burnt.motion, machine.burnt.shift);
  if (request.method === 'POST') {
    // Inherited names such as "toString" must not pass for an action.
    const act = Object.hasOwn(actions, action) ? actions[action] : undefined;
    if (!act) return undefined;
    // An empty body counts as {}, so a button can be pressed without sending one. Malformed JSON
    // throws and ends as a 500.
    act(machine, JSON.parse((await text(request)) || '{}') as never);
    await machine.ready;
  }
  return snapshot(machine);
}

async function handle(
  machines: readonly SimulatedMachine[],
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  const { origin } = request.headers;
  // Stands before everything else, so a refused origin reaches neither the page nor an action.
  if (!isLocalOrigin(origin)) {
    response.writeHead(403).end();
    return;
  }
  response.setHeader('access-control-allow-origin', origin ?? '*');
  if (request.url === '/') {
    response.setHeader('content-type', 'text/html; charset=utf-8');
    response.end(controlPage);
    return;
  }
  const reply = await answer(machines, request);
  // JSON.stringify(undefined) gives no text, hence the {} that goes with a 404.
  response.writeHead(reply === undefined ? 404 : 200, { 'content-type': 'application/json' });
  response.end(JSON.stringify(reply ?? {}));
}

/** The machines' front panels: a page for people, the same as JSON for tests. */
export async function startControlServer(
  machines: readonly SimulatedMachine[],
  { address, port }: { address: string; port: number },
): Promise<ControlServer> {
  const server = createServer((request, response) => {
    handle(machines, request, response).catch((error) => {
      console.error('[machines]', error);
      response.writeHead(500).end();
    });
  });
  server.listen(port, address);
  // Rejects if the port can't be opened, because once also listens for 'error'.
  await once(server, 'listening');
  return {
    url: `http://${address}:${port}`,
    async stop() {
      // close waits for open connections, and a browser may keep one for long, so they are cut
      // first.
      server.closeAllConnections();
      server.close();
      await once(server, 'close');
    },
  };
}
