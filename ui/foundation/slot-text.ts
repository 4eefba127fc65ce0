import type { Slot, VNode } from 'vue';

function textOf({ children }: VNode): string {
  if (Array.isArray(children)) return (children as VNode[]).map(textOf).join('');
  return typeof children === 'string' ? children : '';
}

/** The text in a slot. Undefined without the slot. */
export function slotText(slot: Slot | undefined): string | undefined {
  return slot?.().map(textOf).join('').trim();
}
