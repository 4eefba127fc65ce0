/*
 * Tests the page stack, its view models and scroll restoring with a real router and the browser's
 * own history. Each test gets a new app that starts on '/a', while the stack and the view model
 * registry are singletons that have to be emptied in between. Two tests at the end check view
 * model state without a page.
 */
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { type App, createApp, defineComponent, h, nextTick, resolveComponent } from 'vue';
import { createRouter, createWebHashHistory, type Router, RouterView } from 'vue-router';
import { NavigationRecord, PageStack } from './page-stack';
import { PageStackPlugin } from './page-stack-plugin';
import { scrollBehavior } from './scroll-position';
import { BaseViewModel, useViewModel, ViewModelRegistry } from './view-model';

class CountEvent {}

class PageModel extends BaseViewModel<{ count: number }> {
  protected createState() {
    return { count: 0 };
  }
  protected setEventHandler() {
    this.registerEventHandler(CountEvent, () => this.updateState({ count: this._uiState.count + 1 }));
  }
}

/**
 * Page names in the order in which their models were destroyed.
 */
const destroyed: string[] = [];
const shown = new Map<string, PageModel>();

function page(name: string) {
  // Each page gets a model class of its own, so that its destruction can be recorded under the
  // page's name.
  class Model extends PageModel {
    override onDestroy() {
      super.onDestroy();
      destroyed.push(name);
    }
  }
  return defineComponent({
    setup() {
      const model = useViewModel(Model);
      // Setup runs again when the user returns to a page, so this holds the model that the latest
      // visit received. Comparing it with an earlier one shows whether the model was reused.
      shown.set(name, model);
      return () => h('p', name);
    },
  });
}

let app: App;
let router: Router;
const paths = () => PageStack.getInstance().stack.map((entry) => entry.path);

/** For a step back, the router reports the end only here. */
async function settle(navigation: unknown) {
  await new Promise<void>((resolve) => {
    const stop = router.afterEach((_to, _from, failure) => {
      // A navigation that was cancelled by a newer one also reports here. Waiting goes on until
      // one succeeds.
      if (failure) return;
      stop();
      resolve();
    });
  });
  await navigation;
  // Gives the view time to render, since the stack is updated in its mounted and updated hooks.
  await nextTick();
}

beforeEach(async () => {
  location.hash = '';
  // This record is shared by the whole module, so the last action of the previous test would still
  // be in it.
  NavigationRecord.action = 'push';
  destroyed.length = 0;
  shown.clear();
  router = createRouter({
    history: createWebHashHistory(),
    scrollBehavior,
    routes: ['/', '/a', '/b', '/c'].map((path) => ({ path, component: page(path) })),
  });
  app = createApp({
    render: () =>
      h(RouterView, null, {
        // The full path contains the page key from the query, so the same path opened twice gives
        // two component instances.
        default: ({ Component, route }: { Component: never; route: { fullPath: string } }) =>
          h(resolveComponent('PageStackView') as never, null, {
            default: () => (Component ? [h(Component, { key: route.fullPath })] : []),
          }),
      }),
  });
  // Comes before the router, whose installation starts the first navigation.
  app.use(PageStackPlugin, { router });
  app.use(router);
  app.mount(document.body.appendChild(document.createElement('div')));
  // The navigation to '/' is still pending here and gets cancelled, so '/' never enters the stack.
  await settle(router.push('/a'));
});

afterEach(() => {
  app.unmount();
  PageStack.getInstance().popAllPages();
  ViewModelRegistry.getInstance().clearAll();
});

describe('page stack', () => {
  it('keeps the view model of a page that is still on the stack, and destroys those above it', async () => {
    const first = shown.get('/a')!;
    first.sendEvent(new CountEvent());
    await settle(router.push('/b'));
    await settle(router.push('/c'));
    expect(paths()).toEqual(['/a', '/b', '/c']);
    // Skips '/b' in one step. Entries above the target are removed lowest first, which gives the
    // order of destruction expected below.
    await settle(router.go(-2));
    expect(paths()).toEqual(['/a']);
    expect(destroyed).toEqual(['/b', '/c']);
    expect(shown.get('/a')).toBe(first);
    expect(first.uiState.count).toBe(1);
  });

  it('clears the stack for "clearAll" but keeps the new page', async () => {
    await settle(router.push('/b'));
    await settle(router.push({ path: '/c', query: { page_mode: 'clearAll' } }));
    expect(paths()).toEqual(['/c']);
    expect(destroyed).toEqual(['/a', '/b']);
    // The guard takes the mode out of the address when it adds the page key.
    expect(router.currentRoute.value.query).not.toHaveProperty('page_mode');
  });

  it('puts a replacing page in the place of the top one', async () => {
    await settle(router.push('/b'));
    await settle(router.replace('/c'));
    expect(paths()).toEqual(['/a', '/c']);
    expect(destroyed).toEqual(['/b']);
  });

  it('lets the user go back from a page that was opened by its address', async () => {
    await settle(router.replace('/b'));
    // Setting the hash bypasses the router's methods, so the recorded action is left over from the
    // step before. In the first round that is 'replace', which would take '/b' off the stack if
    // the guard didn't change it.
    for (const _ of ['after a replacement', 'after a step back']) {
      location.hash = '/c';
      // A change of the address returns no promise to wait for.
      await settle(undefined);
      expect(paths()).toEqual(['/b', '/c']);
      await settle(router.back());
      expect(paths()).toEqual(['/b']);
    }
  });

  it('returns to the one instance of a page', async () => {
    const first = shown.get('/a')!;
    await settle(router.push('/b'));
    // The guard finds '/a' on the stack and reuses its key, so '/b' above it is removed.
    await settle(router.push({ path: '/a', query: { page_mode: 'singleInstance' } }));
    expect(paths()).toEqual(['/a']);
    expect(shown.get('/a')).toBe(first);
  });
});

it('opens a new page at its top, and one returned to where it was left', async () => {
  const tall = document.body.appendChild(document.createElement('div'));
  tall.style.height = '5000px';
  scrollTo(0, 700);
  await settle(router.push('/b'));
  await expect.poll(() => scrollY).toBe(0);
  // The content of the previous page may appear later than the page itself.
  tall.style.height = '0';
  // The page is too short to scroll to 700 at this point. The position can only be restored once
  // the height is back.
  await settle(router.back());
  tall.style.height = '5000px';
  await expect.poll(() => scrollY).toBe(700);
  tall.remove();
});

it('hands out the values of its state as they are', () => {
  const list = [1];
  class ListModel extends BaseViewModel<{ list: number[] }> {
    protected createState() {
      return { list };
    }
    protected setEventHandler() {}
  }
  // A reactive proxy of the array would not be identical to it.
  expect(new ListModel().uiState.list === list).toBe(true);
});

it('ignores state fields that the record does not have', () => {
  const model = new PageModel();
  // The cast gets the unknown field past the type check.
  model.updateState({ other: 1 } as never);
  expect(model.uiState).toEqual({ count: 0 });
});
