/*
 * Describes every screen of the set-up popup as a row of data, keyed by step. A field is either a
 * fixed value or a function of the context, for what depends on the model, the phone or the last
 * error. screenOf picks the row of the flow's current step and calls those functions, so its
 * caller gets plain values. Buttons only name their action; nothing is carried out here.
 */
import type { DeviceAssetSet } from '../../assets/device-assets';
import { modelName, modelTip } from '../../provisioning/models';
import { BindErrorCode } from '../../provisioning/run/error-messages';
import * as events from '../../provisioning/run/events';
import { ConfigWifiPopupStep as Step } from './popup-step';
import type { SetUpFlow } from './set-up-flow';

/** The state of the set-up that decides what a screen shows. */
export interface ScreenContext extends Pick<SetUpFlow, 'flow'> {
  isAndroid: boolean;
  isOldDevice: boolean;
  /**
   * Shown to the user when the Wi-Fi set-up fails, except for an old device.
   */
  wifiStep: string;
  translate(key: string): string;
}

type Value<T> = T | ((context: ScreenContext) => T);

export interface ScreenButton {
  type: 'primary' | 'default';
  text: string;
  /** The screen to go to, the event to send to the view model, or leaving the popup. */
  action: Step | (() => object) | 'leave';
}

interface ScreenRow {
  title: Value<string>;
  /**
   * Missing while Wi-Fi or account is being bound and on the last screen. Those rows have a button
   * that leaves the popup instead.
   */
  leftButton?: 'cancel' | 'back';
  rightButton?: 'refresh';
  image?: Value<keyof DeviceAssetSet>;
  text?: Value<string[]>;
  errorCode?: (context: ScreenContext) => string | undefined;
  button?: ScreenButton;
}

/**
 * A row after screenOf has resolved it, so the function variants are taken out of the types. The
 * button is exempt, because its action may be a function that has to survive.
 */
export type Screen = {
  [K in keyof ScreenRow]: K extends 'button'
    ? ScreenRow[K]
    : Exclude<ScreenRow[K], (...args: never) => unknown>;
} & { errorCode?: string };

/**
 * Already translated, unlike most titles, because the model's name has to be appended to it.
 */
const setUpFor = ({ flow, translate }: ScreenContext) =>
  `${translate('t7k_app.set_up_for')} ${modelName(flow.model)}`;

/**
 * Takes a function instead of an event, so that no event is created while the table is being
 * built.
 */
const toSettings = (createEvent: () => object): ScreenButton => ({
  type: 'primary',
  text: 't7k_app.go_to_settings',
  action: createEvent,
});
/**
 * Names the screen whose entry in the flow starts the failed work again, not the screen that
 * failed.
 */
const retry = (step: Step): ScreenButton => ({ type: 'primary', text: 't7k_app.retry_1', action: step });
const CANCEL: ScreenButton = { type: 'default', text: 't7k_app.cancel', action: 'leave' };

/**
 * The flow keeps lastError until the popup is opened anew or another error replaces it, so it's
 * undefined only before the first failure.
 */
const lastCode = ({ flow }: ScreenContext) => flow.lastError?.code;
const lastReason = ({ flow }: ScreenContext) => (flow.lastError ? [flow.lastError.desc] : []);
/** Whether the failure lies in the user's network, not in the machine. */
const isNetworkError = (context: ScreenContext, codes: string[]) => codes.includes(lastCode(context) ?? '');

/**
 * The Record type makes the compiler demand a row for each step that has a screen, so a new step
 * can't be added without one.
 */
const screens: Record<Step, ScreenRow> = {
  [Step.NOT_OPEN_GPS_STEP]: {
    title: setUpFor,
    leftButton: 'cancel',
    image: 'noGpsPermissionIcon',
    text: ['t7k_app.gps_not_enabled', 't7k_app.bluetooth_allow_gps'],
    button: toSettings(() => new events.OpenGpsServiceSettingsPageEvent()),
  },
  [Step.NOT_OPEN_BLUETOOTH_STEP]: {
    title: setUpFor,
    leftButton: 'cancel',
    image: 'noBleOpenIcon',
    text: ['t7k_app.bluetooth_not_open', 't7k_app.bluetooth_allow_open'],
    button: toSettings(() => new events.OpenBluetoothSettingsPageEvent()),
  },
  [Step.NOT_LOCATION_PERMISSION_STEP]: {
    title: setUpFor,
    leftButton: 'cancel',
    image: 'noLocationPermissionIcon',
    text: ['t7k_app.location_not_enabled', 't7k_app.bluetooth_allow_location'],
    button: toSettings(() => new events.OpenAppPermissionSettingsPageEvent()),
  },
  [Step.NOT_BLUETOOTH_PERMISSION_STEP]: {
    title: setUpFor,
    leftButton: 'cancel',
    image: ({ isAndroid }) => (isAndroid ? 'noBluetoothPermissionAndroidIcon' : 'noBluetoothPermissionIcon'),
    text: ['t7k_app.bluetooth_access_not', 't7k_app.bluetooth_allow_bluetooth'],
    button: toSettings(() => new events.OpenAppPermissionSettingsPageEvent()),
  },
  [Step.DEVICE_PAIRING_ERROR_STEP]: {
    title: 't7k_app.device_pairing',
    leftButton: 'cancel',
    image: 'deviceParingFailedIcon',
    text: ['t7k_app.device_pairing_failed'],
    button: retry(Step.START_BLUETOOTH_CONNECT_STEP),
  },
  [Step.CONFIG_WIFI_ERROR_STEP]: {
    title: 't7k_app.bind_wifi_1',
    leftButton: 'back',
    // Code '4' gives netErrorImageIcon, while '3' or a missing code gives bindWifiFailedIcon.
    image: (context) => (isNetworkError(context, ['2', '4']) ? 'netErrorImageIcon' : 'bindWifiFailedIcon'),
    // An old device gets no lines at all, though its error code is still returned. Otherwise the
    // step comes first and the reason follows, if there is an error.
    text: (context) =>
      context.isOldDevice ? [] : [`当前步骤是: ${context.wifiStep}`, ...lastReason(context)],
    errorCode: lastCode,
    button: retry(Step.BIND_WIFI_STEP),
  },
  [Step.BIND_ACCOUNT_ERROR_STEP]: {
    title: 't7k_app.bind_account',
    leftButton: 'cancel',
    image: (context) => (isNetworkError(context, ['9000']) ? 'netErrorImageIcon' : 'bindAccountFailedIcon'),
    text: lastReason,
    // If the machine has not answered, there is no code to show.
    errorCode: (context) => (lastCode(context) === BindErrorCode.OTHER ? undefined : lastCode(context)),
    button: retry(Step.BIND_ACCOUNT_STEP),
  },
  [Step.START_BLUETOOTH_CONNECT_STEP]: {
    title: setUpFor,
    leftButton: 'cancel',
    image: 'setUpForSabloMIcon',
    text: ({ flow }) => [modelTip(flow.model)],
  },
  [Step.DEVICE_PAIRING_STEP]: {
    title: 't7k_app.device_pairing',
    leftButton: 'cancel',
    image: 'deviceParingIcon',
    text: ['t7k_app.ipad_bluetooth_enabled'],
  },
  [Step.SELECT_WIFI_STEP]: {
    title: 't7k_app.select_wifi',
    leftButton: 'cancel',
    rightButton: 'refresh',
  },
  [Step.PASSWORD_INPUT_STEP]: { title: 't7k_app.select_wifi', leftButton: 'back' },
  [Step.BIND_WIFI_STEP]: {
    title: 't7k_app.bind_wifi',
    image: 'bindWifiIcon',
    text: ['t7k_app.keep_wi_fi'],
    button: CANCEL,
  },
  [Step.BIND_ACCOUNT_STEP]: {
    title: 't7k_app.bind_account',
    image: 'bindAccountIcon',
    text: ['t7k_app.device_currently_binding'],
    button: CANCEL,
  },
  [Step.DONE_STEP]: {
    title: 't7k_app.device_addition_completed',
    image: 'bindDoneIcon',
    text: ['t7k_app.binding_successful'],
    button: { type: 'primary', text: 't7k_app.completed', action: 'leave' },
  },
  [Step.SELECT_DEVICE_STEP]: { title: 't7k_app.add_new_device', leftButton: 'cancel' },
  [Step.START_BLE_CONFIG_REQUEST_STEP]: {
    title: '配网请求中',
    leftButton: 'cancel',
    image: 'waitingIcon',
    text: ['配网请求中...'],
  },
};

/** The current screen. Its texts may be message keys. */
export function screenOf(context: ScreenContext): Screen {
  // Only the top level is resolved, so a function in button.action stays uncalled. For
  // CONFIG_WIFI_ERROR_STEP with code '4', image becomes 'netErrorImageIcon' and errorCode '4',
  // while button is passed on as it is.
  const entries = Object.entries(screens[context.flow.step]).map(([name, value]) => [
    name,
    typeof value === 'function' ? value(context) : value,
  ]);
  // The cast is needed because Object.fromEntries loses which key has which type.
  return Object.fromEntries(entries) as Screen;
}
