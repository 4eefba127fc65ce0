import { connect } from 'node:net';
import { isLoopback } from '../../loopback';
import { answer, type NativeService, type PhoneContext } from '../service';

/**
 * The ports on which machines listen. A real ping would not help: every loopback address answers it, with or without a
 * machine.
 */
const MACHINE_PORTS = [8080, 28900];

function isListening(host: string, port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect({ host, port });
    const end = (result: boolean) => {
      socket.destroy();
      resolve(result);
    };
    socket.once('connect', () => end(true)).once('error', () => end(false));
  });
}

export const xping = ({ access }: PhoneContext): NativeService => ({
  pingOnceCheck: async ([host]: [string]) => {
    if (!access.mayUseNetwork || !isLoopback(host)) return false;
    const answers = await Promise.all(MACHINE_PORTS.map((port) => isListening(host, port)));
    return answers.includes(true);
  },
  // Outside of the app the page takes no heart-check results, so there is nothing to run.
  pingHeartCheck: answer(true),
  pingHeartStop: answer(true),
  isIgnorePingResult: answer(true),
});
