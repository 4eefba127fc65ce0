import { type App, Comment, defineComponent, h, isVNode, onMounted, onUpdated, type VNode } from 'vue';
import { type LocationQueryValue, type RouteLocationNormalized, type Router, useRoute } from 'vue-router';
import { randomKey } from '@/common/ids';
import { directionParam, NavigationRecord, PAGE_STACK, PageStack } from './page-stack';

const PAGE_KEY_LENGTH = 8;

export interface PageStackOptions {
  router: Router;
  name?: string;
  keyName?: string;
}

function text(value: LocationQueryValue | LocationQueryValue[] | undefined): string {
  return (Array.isArray(value) ? value[0] : value) ?? '';
}

function newPageKey(stack: PageStack): string {
  let key = randomKey(PAGE_KEY_LENGTH);
  while (stack.has(key)) key = randomKey(PAGE_KEY_LENGTH);
  return key;
}

function recordActions(router: Router): void {
  const record = <A extends unknown[], R>(action: typeof NavigationRecord.action, run: (...args: A) => R) => {
    return (...args: A): R => {
      NavigationRecord.action = action;
      return run(...args);
    };
  };
  router.push = record('push', router.push);
  router.go = record('go', router.go);
  router.replace = record('replace', router.replace);
  router.back = record('back', router.back);
  router.forward = record('forward', router.forward);
}

/** Adds a page key to the query of every navigation, or uses the key of an existing page if the mode asks for that. */
function guardNavigation(router: Router, keyName: string): void {
  const stack = PageStack.getInstance();
  router.beforeEach((to) => {
    // The browser is there already if the user went back or forward, or if somebody else has set the address.
    const isThere = router.options.history.location === to.fullPath;
    if (isThere) NavigationRecord.action = PAGE_STACK.goName;
    const key = text(to.query[keyName]);
    if (key) {
      to.params[directionParam(keyName)] = stack.has(key) ? 'back' : 'forward';
      return true;
    }
    const { page_mode: mode, ...query } = to.query;
    const pageMode = text(mode);
    const reused = pageMode === 'singleInstance' ? stack.getStackByPath(to.path)?.key : undefined;
    NavigationRecord.pageMode = pageMode;
    return {
      path: to.path,
      hash: to.hash,
      query: { ...query, [keyName]: reused ?? newPageKey(stack) },
      // Left in the history without a key, the address would open a new page at each "Back", and nobody would get past it.
      replace: isThere || NavigationRecord.action === PAGE_STACK.replaceName,
    };
  });
}

/** Wraps the page in the router view, and keeps the stack in line with what is shown. */
function createPageStackView(name: string, keyName: string) {
  return defineComponent({
    name,
    setup(_, { slots }) {
      const stack = PageStack.getInstance();
      const route: RouteLocationNormalized = useRoute();
      let pending: { key: string; path: string } | undefined;

      const settle = () => {
        if (!pending) return;
        if (NavigationRecord.action === PAGE_STACK.replaceName) stack.popTopPage();
        stack.pushPage(pending.key, pending.path);
        pending = undefined;
      };
      onMounted(settle);
      onUpdated(settle);

      return () => {
        pending = undefined;
        if (NavigationRecord.pageMode === 'clearAll') stack.popAllPages();
        NavigationRecord.pageMode = '';
        const pages = (slots.default?.() ?? []).filter((node) => isVNode(node) && node.type !== Comment);
        const page = pages[0] as VNode | undefined;
        if (!page) return null;
        if (pages.length > 1 || typeof page.type !== 'object') return pages;
        const key = text(route.query[keyName]);
        const index = stack.getIndexByKey(key);
        if (index >= 0) stack.popPage(index);
        else if (key) pending = { key, path: route.path };
        return h(page);
      };
    },
  });
}

export const PageStackPlugin = {
  install(app: App, options: PageStackOptions): void {
    const { router, name = PAGE_STACK.componentName, keyName = PAGE_STACK.keyName } = options ?? {};
    if (!router) throw new Error('PageStackPlugin: a router is necessary');
    app.component(name, createPageStackView(name, keyName));
    recordActions(router);
    guardNavigation(router, keyName);
  },
};
