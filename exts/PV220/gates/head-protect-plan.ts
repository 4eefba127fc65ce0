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

/** By printer, from the refusal until the start that was refused answers. */
const plans = new WeakMap<object, HeadProtectPlan>();

export function keepHeadProtectPlan(ext: object, plan: HeadProtectPlan): void {
  plans.set(ext, plan);
}

export function takeHeadProtectPlan(ext: object): HeadProtectPlan | undefined {
  const plan = plans.get(ext);
  plans.delete(ext);
  return plan;
}
