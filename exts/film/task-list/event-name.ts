/** The host may put its own name before that of an event, with a colon between them. */
export function stripEventPrefix(name: string): string {
  const colon = name.indexOf(':');
  return colon > 0 ? name.slice(colon + 1) : name;
}
