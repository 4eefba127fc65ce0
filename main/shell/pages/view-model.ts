import {
  type EffectScope,
  effectScope,
  onMounted,
  onUnmounted,
  type Ref,
  ref,
  shallowReactive,
  shallowReadonly,
  type WatchSource,
  watch,
} from 'vue';
import { PAGE_STACK, PageStack } from './page-stack';

// biome-ignore lint/suspicious/noExplicitAny: an event class may take any arguments
type EventClass<E> = new (...args: any[]) => E;
type EventHandler = (event: never) => unknown;

/**
 * The base class of all view models: an observable state, one-shot effects, and event handlers that are found by the event's
 * class. A subclass defines `createState` and `setEventHandler`. Both, and `initWatch`, run in the constructor, before the
 * subclass's own fields are set.
 */
export abstract class BaseViewModel<State extends object, Effects extends object = Record<string, unknown>> {
  protected readonly _uiState: State;
  protected readonly _uiEffect: Partial<Effects>;
  readonly uiState: Readonly<State>;
  readonly uiEffect: Readonly<Partial<Effects>>;
  protected readonly eventHandlerMap = new Map<string, EventHandler>();
  protected readonly _effectScope: EffectScope;

  constructor() {
    this._uiState = shallowReactive(this.createState()) as State;
    this.uiState = shallowReadonly(this._uiState) as Readonly<State>;
    this._uiEffect = shallowReactive({}) as Partial<Effects>;
    this.uiEffect = shallowReadonly(this._uiEffect) as Readonly<Partial<Effects>>;
    this.setEventHandler();
    this._effectScope = effectScope(true);
    this._effectScope.run(() => this.initWatch());
  }

  protected abstract createState(): State;
  protected abstract setEventHandler(): void;
  protected initWatch(): void {}

  protected registerEventHandler<E extends object>(
    event: EventClass<E>,
    handler: (event: E) => unknown,
  ): void {
    this.eventHandlerMap.set(event.name, handler.bind(this) as EventHandler);
  }

  sendEvent(event: object): unknown {
    return this.eventHandlerMap.get(event.constructor.name)?.(event as never);
  }

  updateState(partial: Partial<State>): void {
    for (const key of Object.keys(partial) as (keyof State)[]) {
      if (key in this._uiState) this._uiState[key] = partial[key] as State[keyof State];
    }
  }

  sendEffect(partial: Partial<Effects>): void {
    Object.assign(this._uiEffect, partial);
  }

  effectWatch(setup: () => void): void {
    this._effectScope.run(setup);
  }

  release(): void {
    ViewModelRegistry.getInstance().delete(this);
  }

  onDestroy(): void {
    this._effectScope.stop();
  }
}

type ViewModel = BaseViewModel<object, object>;
// biome-ignore lint/suspicious/noExplicitAny: state and effects are the subclass's own
export type ViewModelClass<T extends BaseViewModel<any, any>> = new () => T;

/** Keeps one view model for each page and class, as long as the page is on the stack. */
export class ViewModelRegistry {
  private static instance: ViewModelRegistry | undefined;

  static getInstance(): ViewModelRegistry {
    ViewModelRegistry.instance ??= new ViewModelRegistry();
    return ViewModelRegistry.instance;
  }

  readonly viewModelMap = new Map<string, ViewModel>();

  private constructor() {
    PageStack.getInstance().addPopCallback((pageKey) => {
      this.destroyWhere((key) => key.startsWith(pageKey));
    });
  }

  getViewModelByKey(key: string): ViewModel | undefined {
    return this.viewModelMap.get(key);
  }

  getViewModel<T extends ViewModel>(key: string, viewModel: ViewModelClass<T>, cache = true): T {
    const known = cache ? this.viewModelMap.get(key) : undefined;
    if (known) return known as T;
    const created = this.create(viewModel);
    if (cache) this.viewModelMap.set(key, created);
    return created;
  }

  create<T extends ViewModel>(viewModel: ViewModelClass<T>): T {
    return new viewModel();
  }

  delete(viewModel: ViewModel): void {
    this.destroyWhere((_, held) => held === viewModel);
  }

  clearAll(): void {
    this.destroyWhere(() => true);
  }

  private destroyWhere(matches: (key: string, viewModel: ViewModel) => boolean): void {
    for (const [key, viewModel] of [...this.viewModelMap]) {
      if (!matches(key, viewModel)) continue;
      viewModel.onDestroy();
      this.viewModelMap.delete(key);
    }
  }
}

/** Bundlers shorten class names, so several classes may have the same one. Their source code tells them apart. */
function classIdentity(viewModel: ViewModelClass<ViewModel>): string {
  const definition = String(viewModel);
  const middle = Math.floor(definition.length / 2);
  return `${viewModel.name}_${definition.length}_${definition.slice(middle, middle + 20)}`;
}

function currentPageKey(): string {
  const query = location.hash.split('?').slice(1).join('?');
  return new URLSearchParams(query).get(PAGE_STACK.keyName) ?? '';
}

/** The view model of this class for the current page. Without `cache` it is a new one, which the caller has to release. */
export function useViewModel<T extends ViewModel>(viewModel: ViewModelClass<T>, cache = true): T {
  const key = `${currentPageKey()}-${classIdentity(viewModel)}`;
  return ViewModelRegistry.getInstance().getViewModel(key, viewModel, cache);
}

/** Observes an effect of a view model. The callback is not called for the current value. */
export function observeEffect<T>(source: WatchSource<T>, callback: (value: T) => void): void {
  watch(source, (value) => callback(value));
}

/** Observes a field of a view model's state. The callback is also called for the current value. */
export function observeState<T>(source: WatchSource<T>, callback: (value: T) => void): void {
  watch(source, (value) => callback(value), { immediate: true });
}

export interface NetworkStatusOptions {
  onOnline?: () => void;
  onOffline?: () => void;
  initialStatus?: boolean;
}

export function useNetworkStatus(options: NetworkStatusOptions = {}): { isOnline: Ref<boolean> } {
  const isOnline = ref(options.initialStatus ?? navigator.onLine);
  const online = () => {
    isOnline.value = true;
    options.onOnline?.();
  };
  const offline = () => {
    isOnline.value = false;
    options.onOffline?.();
  };
  onMounted(() => {
    addEventListener('online', online);
    addEventListener('offline', offline);
  });
  onUnmounted(() => {
    removeEventListener('online', online);
    removeEventListener('offline', offline);
  });
  return { isOnline };
}
