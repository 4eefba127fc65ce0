/** Settings that belong to the row, not to its control. */
const ROW_ONLY = [
  'id',
  'disabledCache',
  'componentName',
  'hidden',
  'showDivider',
  'labelProps',
  'children',
  'className',
];

/**
 * The part of a description that is passed to the control. Without callbacks, as the control would write them to its
 * element.
 */
export function controlSettings(description: Record<string, unknown>): Record<string, unknown> {
  const settings = Object.entries(description).filter(
    ([name, value]) => !ROW_ONLY.includes(name) && typeof value !== 'function',
  );
  const { testid, ...rest } = Object.fromEntries(settings);
  return testid ? { ...rest, 'data-testid': testid } : rest;
}
