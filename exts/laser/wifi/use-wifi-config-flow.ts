import { reactive } from 'vue';
import { sleep } from '@/common/timing';
import type { LaserInfo } from '@/ext-framework/contract/laser-info';
import type { SabloMaxDevice } from '../device/sablo-max-device';

export const WifiWizardStep = { SELECT_WIFI_STEP: 0, PASSWORD_INPUT_STEP: 1, DONE_STEP: 2 } as const;
export type WifiWizardStep = (typeof WifiWizardStep)[keyof typeof WifiWizardStep];

interface WifiEntry {
  name: string;
}

interface StepConfig {
  title: string;
  leftButton?: 'cancel' | 'back';
  rightButton?: 'refresh';
}

const { SELECT_WIFI_STEP, PASSWORD_INPUT_STEP, DONE_STEP } = WifiWizardStep;

const stepConfigs: Record<WifiWizardStep, StepConfig> = {
  [SELECT_WIFI_STEP]: { title: 't7k_wifi_setting', leftButton: 'cancel', rightButton: 'refresh' },
  [PASSWORD_INPUT_STEP]: { title: 't7k_wifi_setting', leftButton: 'back' },
  [DONE_STEP]: { title: 't7k_device_addition_completed' },
};

const ATTEMPTS = 15;
const PAUSE_MS = 2000;

type Laser = Pick<
  SabloMaxDevice,
  'apis' | 'connected' | 'deviceInfo' | 'initDeviceInfo' | 'isInUse' | 'logInfo' | 'logError' | 'message'
>;

/** Gives a machine on the cable the name and password of a network, and waits until it has joined. */
export function useWifiConfigFlow(ext: Laser, translate: (key: string) => string) {
  /** Counts the changes of step. Each of them ends whatever still waits for the machine. */
  let visit = 0;
  /** The machine has answered the last question about its network. */
  let isHeard = false;

  const flow = reactive({
    currentStep: SELECT_WIFI_STEP as WifiWizardStep,
    isRefreshingWifi: false,
    wifiList: [] as WifiEntry[],
    selectedWifi: undefined as WifiEntry | undefined,
    inputPwdError: undefined as string | undefined,
    configWifiLoading: false,
    get currentStepConfig(): StepConfig {
      return stepConfigs[this.currentStep];
    },
    getWifiList,
    handleSelectedWifi,
    handleConfigWifi,
    checkConfigWifiResult,
    clearInputPwdError,
    handleGotoStep,
    handleBack: () => handleGotoStep(SELECT_WIFI_STEP),
    handleCancel: close,
    handleDone: close,
  });

  async function getWifiList() {
    flow.isRefreshingWifi = true;
    try {
      const names = await ext.apis!.listWifi!<string[]>();
      flow.wifiList = names.map((name) => ({ name }));
    } catch (error) {
      ext.logError('getWifiList', error);
      // The user is told, as an empty list would mean that there are no networks, and an old one would seem new.
      ext.message.error('t7k_app.failed_please_try');
    } finally {
      flow.isRefreshingWifi = false;
    }
  }

  function handleSelectedWifi(wifi: WifiEntry) {
    flow.selectedWifi = wifi;
    handleGotoStep(PASSWORD_INPUT_STEP);
  }

  async function handleConfigWifi(passwd: string) {
    // Somebody who follows the job through the old network could no longer stop it.
    if (ext.isInUse) {
      flow.inputPwdError = translate('device.process.device_is_working');
      return;
    }
    const current = visit;
    flow.configWifiLoading = true;
    clearInputPwdError();
    let error: string | undefined = 't7k_app.failed_please_try';
    try {
      const username = flow.selectedWifi?.name ?? '';
      ext.logInfo('handleConfigWifi', await ext.apis!.configWifi!({ data: { username, passwd } }));
      // Only the machine can tell whether the password was right.
      if (await checkConfigWifiResult()) error = undefined;
      else error = isHeard ? 't7k_app.error_bind_wifi_b5' : 'device.setting.req_timeout';
      await ext.initDeviceInfo().catch((reason) => ext.logError('initDeviceInfo', reason));
    } catch (reason) {
      // The whole error may contain the request, and with it the password.
      ext.logError('handleConfigWifi', (reason as { code?: unknown } | undefined)?.code);
    }
    if (current !== visit) return;
    flow.configWifiLoading = false;
    if (error) flow.inputPwdError = translate(error);
    else handleGotoStep(DONE_STEP);
  }

  async function checkConfigWifiResult(): Promise<boolean> {
    const current = visit;
    isHeard = false;
    for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
      // The machine answers before it leaves its present network, which may be the chosen one.
      await sleep(PAUSE_MS);
      isHeard &&= ext.connected;
      if (!ext.connected || current !== visit || flow.currentStep !== PASSWORD_INPUT_STEP) return false;
      try {
        if (await hasJoined()) return true;
        isHeard = true;
      } catch (error) {
        isHeard = false;
        ext.logError('checkConfigWifiResult', error);
      }
    }
    return false;
  }

  /** A machine that could not join may be back in its old network, and have an address there. */
  async function hasJoined(): Promise<boolean> {
    const ip = await ext.apis!.ip!<string | undefined>();
    if (!ip || ip === '0.0.0.0') return false;
    const { wlan } = (await ext.apis!.deviceInfo<LaserInfo & { wlan?: { ssid?: string } }>()) ?? {};
    return !wlan?.ssid || wlan.ssid === flow.selectedWifi?.name;
  }

  function clearInputPwdError() {
    flow.inputPwdError = undefined;
  }

  function handleGotoStep(step: WifiWizardStep) {
    visit++;
    flow.configWifiLoading = false;
    clearInputPwdError();
    flow.currentStep = step;
  }

  function close() {
    visit++;
    ext.deviceInfo.configWifiShow = false;
  }

  return flow;
}

export type WifiConfigFlow = ReturnType<typeof useWifiConfigFlow>;
