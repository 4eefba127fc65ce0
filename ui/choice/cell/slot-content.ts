import { Comment, Fragment, type Slot, Text, type VNode } from 'vue';

function isVisible({ type, children }: VNode): boolean {
  if (type === Comment) return false;
  if (type === Text) return String(children).trim() !== '';
  return type !== Fragment || (children as VNode[]).some(isVisible);
}

/** Whether a slot renders anything. It doesn't if all of its content is hidden by `v-if`. */
export function hasContent(slot: Slot | undefined): boolean {
  return Boolean(slot?.().some(isVisible));
}

/** Whether there is visible content before the node in its parent. */
export function hasNodeBefore(node: Node): boolean {
  for (let before = node.previousSibling; before; before = before.previousSibling) {
    if (before instanceof Element || (before instanceof window.Text && before.data.trim())) return true;
  }
  return false;
}
