/*
 * Turns a search into one event for each neighbour, sent as JSON under the name of the called
 * method.
 */
import { answer, type Caller, type NativeService, type PhoneContext } from '../service';

/** The phone's network, in which the simulated machines answer a search. */
export function xnet({ address, neighbours }: PhoneContext): NativeService {
  const discover = (eventName: string) => (_: unknown, caller: Caller) => {
    // Deferred, so that the call has returned before the first machine answers.
    setImmediate(() => {
      for (const machine of neighbours) caller.push(eventName, JSON.stringify(machine));
    });
    return true;
  };
  return {
    getLocalIp: answer(address),
    sendUdpData: discover('sendUdpData'),
    sendMulticast: discover('sendMulticast'),
    dispose: answer(true),
  };
}
