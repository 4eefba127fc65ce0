/*
 * Connects the network checks to the phone's services and to the state that the diagnosis page
 * shows. A start event takes the machine whose connection failed, runs the checks on it and puts
 * each published list into the state, then sums them up as with or without issues. Destroying the
 * view model sets a flag that the running checks poll, so they end early.
 */
import { failureRecord } from '@/common/failure-text';
import { createLogger } from '@/main/bridge/logger';
import { gLinkGlobal } from '@/main/bridge/platform';
import { QoApi } from '@/main/services/facade';
import { closeEditorPage } from '@/main/shell/app/multi-web-view';
import { BaseViewModel } from '@/main/shell/pages/view-model';
import { onlineDeviceManager } from '../../app';
import {
  type DiagnosedDevice,
  type DiagnosisCheckItem,
  type DiagnosisCheckType,
  type DiagnosisPhone,
  runDiagnosis,
} from './diagnosis-checks';

const logger = createLogger('[NetworkDiagnosis]');

export class StartDiagnosisEvent {}

export class OpenSystemSettingsEvent {
  constructor(readonly type: DiagnosisCheckType) {}
}

interface DiagnosisState {
  curState: 'running' | 'completed-with-issues' | 'completed-no-issues';
  checkList: DiagnosisCheckItem[];
}

/**
 * Phones tell the name of their Wi-Fi only to apps that may use the location. An iPhone with only the approximate location
 * allowed returns an empty name.
 */
async function mayReadWifiName(): Promise<boolean> {
  const { permission } = QoApi;
  // Android skips the question about accuracy; there the granted permission is enough.
  const isPrecise = async () => gLinkGlobal.gLinkIsAndroid || (await permission.isAccuracyLocationOpen());
  if (await permission.isGrantedLocationPermission()) return isPrecise();
  closeEditorPage();
  if (await permission.grantLocationPermission()) return isPrecise();
  // Not awaited: the diagnosis goes on with false, which lets the Wi-Fi check pass. A rejection is
  // swallowed here because nobody else would handle it.
  void permission.openAppPermissionPage().catch(() => undefined);
  return false;
}

const phone: DiagnosisPhone = {
  mayReadWifiName,
  // The services are looked up at each call, so a method that a test replaces later is still the
  // one used.
  getWifiName: () => QoApi.wifi.getWifiName(),
  isVpnOpen: () => QoApi.app.isVpnOpen(),
  ping: (address, timeoutMs) => QoApi.ping.pingOnceCheck(address, timeoutMs),
};

/** Finds out why the phone can't reach a machine. */
export class NetworkDiagnosisViewModel extends BaseViewModel<DiagnosisState> {
  /**
   * Stays true once set, so a view model can't run checks again after it was destroyed.
   */
  private isDestroyed = false;

  protected createState(): DiagnosisState {
    return { curState: 'running', checkList: [] };
  }

  protected setEventHandler(): void {
    this.registerEventHandler(StartDiagnosisEvent, () => this.startDiagnosis());
    this.registerEventHandler(OpenSystemSettingsEvent, ({ type }) => this.gotoSystemPage(type));
  }

  override onDestroy(): void {
    super.onDestroy();
    this.isDestroyed = true;
  }

  async startDiagnosis(): Promise<void> {
    this.updateState({ curState: 'running' });
    const device = onlineDeviceManager.getConnectFailDevice() as DiagnosedDevice;
    const checks = await runDiagnosis(device, phone, {
      publish: (checkList) => this.updateState({ checkList }),
      // Asked before each check and before each ping. A ping already under way is still awaited.
      isStopped: () => this.isDestroyed,
      onError: (type, error) => logger.error('a check could not be made', type, failureRecord(error)),
    });
    // Only 'fail' counts. A check that threw an error is marked 'success', so it is logged but
    // never reported to the user as an issue.
    const hasIssues = checks.some(({ status }) => status === 'fail');
    this.updateState({ curState: hasIssues ? 'completed-with-issues' : 'completed-no-issues' });
  }

  async gotoSystemPage(type: DiagnosisCheckType): Promise<void> {
    // The Wi-Fi and the stability check both lead to the Wi-Fi settings.
    if (type === 'vpn') await QoApi.app.openVpnPage();
    else await QoApi.wifi.openWifiPage();
  }
}
