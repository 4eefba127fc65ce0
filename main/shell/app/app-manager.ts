/*
 * Keeps the shell's view flags and two stored settings in one object that the page's modules
 * share. The flags are plain fields and last as long as the page, while the settings are accessors
 * that go to localStorage on each use. The object is only shallowly reactive: replacing a field
 * updates the views that read it, but a change inside a held object, such as the router, does not.
 */
import { type AppContext, shallowReactive } from 'vue';
import type { Router } from 'vue-router';

const REMIND_KEY = 'focus_complete_modal_remind_disabled';

/**
 * Each store has its own setting. The store id is read at each call, so a change of store takes
 * effect at once.
 */
function orderProcessKey(): string {
  return `order_process_type_${localStorage.getItem('storeId') ?? ''}`;
}

/** The shell's flags and small stored settings. */
class AppUiState {
  isShowFramingPane = false;
  isShowProcessingPanel = false;
  isShowEditorPage = false;
  router: Router | undefined = undefined;
  is32Inch: boolean | undefined = undefined;
  isShowConnectHelperModel = false;
  isShowFeedbackModel = false;
  themeStyle = 'default';
  isShowStatusBar = true;
  isPushFromEditor = false;
  showSwitchMenu = false;
  selectedMenuItemKey = '';
  shopBackgroundColor = 'var(--color-background-card)';
  /**
   * The application's context. Components that are mounted outside the page tree need it to use the application's plugins.
   */
  appContext: AppContext | undefined = undefined;

  setAppContext(context: AppContext): void {
    this.appContext = context;
  }

  isUseMultiWebView(): boolean {
    return true;
  }

  isUseMultiIndexHtml(): boolean {
    return !this.isUseMultiWebView() && localStorage.getItem('isUseMultiIndexHtml') === 'true';
  }

  get orderProcessType(): string {
    // An empty stored text counts as unset too, and gives "after".
    return localStorage.getItem(orderProcessKey()) || 'after';
  }

  set orderProcessType(value: string) {
    localStorage.setItem(orderProcessKey(), value);
  }

  get focusCompleteModalRemindDisabled(): boolean {
    return localStorage.getItem(REMIND_KEY) === 'true';
  }

  set focusCompleteModalRemindDisabled(value: boolean) {
    localStorage.setItem(REMIND_KEY, String(value));
  }
}

export const appManager = shallowReactive(new AppUiState());
