/** Which heads have to be woken or put to sleep for a print. The order of its fields is that of its JSON text. */
export interface HeadProtectPlan {
  /** Numbers of ink roads, as in `sleep` and `target`. */
  wake: number[];
  sleep: number[];
  /** Seconds. */
  etaSec: number;
  /** -1 when it isn't known. */
  sku: number;
  /** The road that prints. */
  target: number;
}

/** What the checks before a print have found, for the code that reports the refusal. */
export interface PrecheckNotes {
  /** A text or key for the user, from the check that refuses. */
  finding?: string;
  /** Kept from the refusal until the refused start is answered. */
  headProtectPlan?: HeadProtectPlan;
}

export function takeHeadProtectPlan({ precheck }: { precheck: PrecheckNotes }): HeadProtectPlan | undefined {
  const { headProtectPlan } = precheck;
  precheck.headProtectPlan = undefined;
  return headProtectPlan;
}
