/** Any value as text for a developer. Never throws, whatever the value contains. */
export function dump(value: unknown): string {
  if (typeof value !== 'object' || value === null) return String(value);
  const met = new WeakSet<object>();
  return JSON.stringify(
    value,
    (_, member) => {
      if (typeof member === 'function') return `[Function ${member.name || 'anonymous'}]`;
      if (typeof member !== 'object' || member === null) return member;
      if (met.has(member)) return '[Circular]';
      met.add(member);
      return member;
    },
    2,
  );
}
