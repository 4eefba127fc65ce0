/** How long data that a network gap has held back may still arrive, even after its connection has ended. */
export const DELIVERY_MS = 60_000;

/** Requesters of closed connections that may still deliver a stop, with the machine's address. */
export const lateStops = new Map<object, string>();

export const isStopDue = (address: string): boolean => [...lateStops.values()].includes(address);

/** The machine has got a new address. Stops that were sent to the old one may still reach it, if it gets that back. */
export function moveStops(from: string, to: string): void {
  for (const [stop, address] of lateStops) if (address === from) lateStops.set(stop, to);
}
