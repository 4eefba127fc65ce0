/** Which heads have to be woken or put to sleep for a print. The order of its fields is that of its JSON text. */
export interface HeadProtectPlan {
  /** Ink roads, as below. */
  wake: number[];
  sleep: number[];
  /** Seconds. */
  etaSec: number;
  /** Without a known one -1. */
  sku: number;
  /** The one that prints. */
  target: number;
}

/** What the checks ahead of a print have found, for who tells the refusal. */
export interface PrecheckNotes {
  /** Of the check that refuses: a text or key for the user. */
  finding?: string;
  /** From the refusal until the start that was refused answers. */
  headProtectPlan?: HeadProtectPlan;
}

export function takeHeadProtectPlan({ precheck }: { precheck: PrecheckNotes }): HeadProtectPlan | undefined {
  const { headProtectPlan } = precheck;
  precheck.headProtectPlan = undefined;
  return headProtectPlan;
}
