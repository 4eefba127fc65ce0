import {
  type ComponentInternalInstance,
  computed,
  getCurrentInstance,
  type InjectionKey,
  inject,
  onMounted,
  onUnmounted,
  provide,
  shallowReactive,
} from 'vue';

interface Link<T> {
  parent: T;
  children: ComponentInternalInstance[];
}

/** One key per pair of components that belong together, such as a toolbar and its items. */
export type LinkKey<T> = InjectionKey<Link<T>>;

/** Provides the parent's `value` for its children, and keeps them in the order of the page. */
export function linkChildren<T>(key: LinkKey<T>, value: T): { children: ComponentInternalInstance[] } {
  const children = shallowReactive<ComponentInternalInstance[]>([]);
  provide(key, { parent: value, children });
  return { children };
}

function byPlaceInPage(a: ComponentInternalInstance, b: ComponentInternalInstance): number {
  const [first, second] = [a.vnode.el as Node | null, b.vnode.el as Node | null];
  if (!first || !second) return 0;
  return first.compareDocumentPosition(second) & Node.DOCUMENT_POSITION_FOLLOWING ? -1 : 1;
}

/** The value of the parent, and the index of the child. Null and -1 without a parent. */
export function linkToParent<T>(key: LinkKey<T>) {
  const link = inject(key, null);
  const self = getCurrentInstance()!;
  if (link) {
    link.children.push(self);
    onMounted(() => link.children.sort(byPlaceInPage));
    onUnmounted(() => link.children.splice(link.children.indexOf(self), 1));
  }
  return {
    parent: link?.parent ?? null,
    index: computed(() => link?.children.indexOf(self) ?? -1),
  };
}
