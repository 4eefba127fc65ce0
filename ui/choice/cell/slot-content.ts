import { Comment, Fragment, type Slot, Text, type VNode } from 'vue';

function isVisible({ type, children }: VNode): boolean {
  if (type === Comment) return false;
  if (type === Text) return String(children).trim() !== '';
  return type !== Fragment || (children as VNode[]).some(isVisible);
}

/** Whether a slot renders anything: one whose content is all `v-if`ed away does not. */
export function hasContent(slot: Slot | undefined): boolean {
  return Boolean(slot?.().some(isVisible));
}

/** Whether something stands before the node within its parent. */
export function hasNodeBefore(node: Node): boolean {
  for (let before = node.previousSibling; before; before = before.previousSibling) {
    if (before instanceof Element || (before instanceof window.Text && before.data.trim())) return true;
  }
  return false;
}
