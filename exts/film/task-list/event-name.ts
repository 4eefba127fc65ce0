/** The host may put its own name ahead of an event's, with a colon between them. */
export function stripEventPrefix(name: string): string {
  const colon = name.indexOf(':');
  return colon > 0 ? name.slice(colon + 1) : name;
}
