/** The states that keep a printer from each action. */
type BlockingStates<Action extends string> = Readonly<Record<Action, readonly string[]>>;

/** The first of the reported states that blocks the action: the printer names the one that matters first. */
export function findBlockingState<Action extends string>(
  reported: readonly string[],
  action: Action,
  table: BlockingStates<Action>,
  isSwitchedOff: (state: string) => boolean = () => false,
): string | undefined {
  // Pages may ask for an action that this printer doesn't know.
  const blocking = table[action] ?? [];
  return reported.find((state) => blocking.includes(state) && !isSwitchedOff(state));
}
