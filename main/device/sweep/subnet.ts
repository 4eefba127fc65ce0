/** Routers often give out the upper addresses first, so the search begins there. */
const FIRST_CANDIDATE = 99;

/** The other hosts in the phone's networks, in the order in which to ask them. */
export function listNeighbours(ownAddresses: readonly string[], seen: ReadonlySet<string>): string[] {
  const candidates = new Set<string>();
  for (const own of ownAddresses) {
    const network = own.slice(0, own.lastIndexOf('.'));
    for (let host = 1; host <= 254; host++) candidates.add(`${network}.${host}`);
  }
  const others = [...candidates].filter((address) => !ownAddresses.includes(address) && !seen.has(address));
  if (others.length <= FIRST_CANDIDATE + 1) return others;
  return [...others.slice(FIRST_CANDIDATE), ...others.slice(0, FIRST_CANDIDATE)];
}
