/*
 * Takes a connected machine through two exchanges: listing the networks it sees, then joining one
 * of them. Requests go out through the current dialect, and the machine's replies come back
 * through the on... methods, which turn them into state and effects of the shared run. Each
 * exchange has its own deadline, so a machine that falls silent still leads to an end.
 */
import { failureRecord } from '@/common/failure-text';
import { createLogger } from '@/main/bridge/logger';
import { encodeCredential } from './credentials';
import { Deadline } from './deadline';
import { NO_ANSWER, wifiErrorText } from './error-messages';
import type { Dialect, MachineReports, ProvisioningRun } from './provisioning-run';
import { ConfigWifiStep, SetWifiStep, type WifiNetwork } from './run-state';

const logger = createLogger('[蓝牙-wifi-绑定设备]');

/** The limit for all steps together. */
const SET_WIFI_TIMEOUT = 60_000;

/** Shows the networks that the machine sees and brings it onto one of them. */
export class WifiSetup implements MachineReports {
  private readonly wifiListTimer = new Deadline();
  private readonly setWifiTimer = new Deadline();

  constructor(
    private readonly run: ProvisioningRun,
    private readonly dialect: () => Dialect,
  ) {}

  requestList(): void {
    const { run } = this;
    const dialect = this.dialect();
    run.updateState({ wifiList: [], isGettingWifiList: true });
    run.currentConfigWifiStep = ConfigWifiStep.GET_WIFI_LIST;
    this.wifiListTimer.start(dialect.wifiListTimeout, () => {
      // If the firmware reports the end of its list, a timeout means that the list is incomplete,
      // so it is dropped. Otherwise the timeout is the normal end and the networks stay.
      if (dialect.isListEndReported) run.updateState({ wifiList: [] });
      this.onNetworksEnd();
    });
    dialect.requestWifiList();
  }

  async set(wifiName: string, password: string): Promise<void> {
    const { run } = this;
    run.updateState({ currentSetWifiStep: SetWifiStep.SET_WIFI_INFO });
    // The awaited step is not changed, as the machine may still complete it later.
    this.setWifiTimer.start(SET_WIFI_TIMEOUT, () =>
      this.fail(run.uiState.currentSetWifiStep, 'TIMEOUT', NO_ANSWER),
    );
    run.currentConfigWifiStep = ConfigWifiStep.BIND_WIFI;
    this.dialect().sendWifi(encodeCredential(wifiName), encodeCredential(password));
    try {
      // Comes after the sending, so slow or failing storage can't hold up the machine.
      await run.services.passwords.update(wifiName, password);
    } catch (error) {
      logger.error('the choice about the password was not kept', failureRecord(error));
    }
  }

  reset(): void {
    this.onNetworksEnd();
    this.setWifiTimer.stop();
  }

  onNetworks(networks: WifiNetwork[]): void {
    this.run.updateState({ wifiList: [...this.run.uiState.wifiList, ...networks] });
  }

  onNetworksEnd(): void {
    this.wifiListTimer.stop();
    this.run.updateState({ isGettingWifiList: false });
  }

  /**
   * Without a next step this was the last one, and only then does the timer stop. The state
   * already names the awaited step when the effect reports the finished one.
   */
  onWifiStep(step: SetWifiStep, next?: SetWifiStep): void {
    if (next) this.run.updateState({ currentSetWifiStep: next });
    else this.setWifiTimer.stop();
    this.run.sendEffect({ setWifiSuccess: { currentSetWifiStep: step } });
  }

  onWifiFailed(step: SetWifiStep, code: string): void {
    this.setWifiTimer.stop();
    this.fail(step, code, wifiErrorText(code));
  }

  /**
   * Leaves the timer alone: it has either just run out or been stopped by onWifiFailed.
   */
  private fail(currentSetWifiStep: SetWifiStep, code: string, key: string): void {
    const error = { code, desc: this.run.describe(key) };
    this.run.sendEffect({ setWifiFailed: { currentSetWifiStep, error } });
  }
}
