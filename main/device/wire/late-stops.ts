/** So long what a gap of the network has held back may still arrive, even behind the end of its connection. */
export const DELIVERY_MS = 60_000;

/** What may still bring a stop, with the machine's address. */
export const lateStops = new Map<object, string>();

export const isStopDue = (address: string): boolean => [...lateStops.values()].includes(address);

/** The machine is somewhere else now, and may come back to where they were sent. */
export function moveStops(from: string, to: string): void {
  for (const [stop, address] of lateStops) if (address === from) lateStops.set(stop, to);
}
