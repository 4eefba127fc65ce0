/**
 * Builds the markup of the built-in pictures, keyed by name. An entry here holds only the shapes
 * that differ. When the module loads, each is wrapped in the same ground circle and spark, so a
 * new key becomes a drawing without further code. The results have no `svg` root of their own.
 */
const MARKS = {
  default:
    '<path d="m46 78 11-26h46l11 26v26a6 6 0 0 1-6 6H52a6 6 0 0 1-6-6Z"/><path d="M46 78h20a14 14 0 0 0 28 0h20"/>',
  error:
    '<path d="M60 46h30l16 16v46a6 6 0 0 1-6 6H60a6 6 0 0 1-6-6V52a6 6 0 0 1 6-6Z"/><path d="M90 46v16h16M80 72v16m0 11v.1"/>',
  search: '<circle cx="75" cy="75" r="24"/><path d="m93 93 17 17M66 75h18"/>',
  network:
    '<path d="M48 72a46 46 0 0 1 64 0M59 84a30 30 0 0 1 42 0M70 96a14 14 0 0 1 20 0m-10 11v.1M52 48l56 64"/>',
};

/** The built-in pictures on a grid of 160. Their colours depend on the theme. */
export const drawings: Record<string, string | undefined> = Object.fromEntries(
  Object.entries(MARKS).map(([name, mark]) => [
    name,
    `<circle class="ovd-empty__ground" cx="80" cy="80" r="60"/><g class="ovd-empty__mark">${mark}</g><path class="ovd-empty__spark" d="M128 34v10m-5-5h10M31 116v8m-4-4h8"/>`,
  ]),
);
