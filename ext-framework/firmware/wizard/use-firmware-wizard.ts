import { computed, onMounted, ref, watch } from 'vue';
import { singleFlight } from '@/common/timing';
import { watchLateTaps } from '@/ui/foundation/late-taps';
import type { ChangeLogEntry } from '../../contract/firmware';
import { hostPage } from '../../contract/host-page';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { isCloudOnlyLink } from '../../core/checks/common-check-rules';
import { translate } from '../../widgets/translate';
import type { FirmwareService } from '../firmware-service';
import { FirmwareUpdateStep } from '../firmware-update';
import type { PackageVersion } from '../package-versions';
import { failureText, type WizardAction, wizardScreens } from './wizard-screens';

/** Models that can be busy for further reasons have `isCanUpgradeFirmware`. */
export type UpdatableExt = DeviceExtBase & {
  firmware: FirmwareService;
  isCanUpgradeFirmware?(showsTips: boolean): unknown;
};

const { CHANGE_LOG, CHANGE_LOG_FORCE, APP_VERSION_LOW, DOWNLOAD, SUCCESS, FAILED } = FirmwareUpdateStep;

export function releaseNotes(changeLog: readonly ChangeLogEntry[] = [], locale = ''): string {
  const language = locale.split('-')[0] as 'en';
  return changeLog.map((entry) => entry[language] || entry.en || '').join('\n\n');
}

/** Some machines report a version for each of their packages. */
function versionText(version: unknown): string {
  if (!Array.isArray(version)) return String(version ?? '');
  return version.map(({ contentVersion }: PackageVersion) => contentVersion).join(',');
}

/** Leads the user from the release notes to the end of the update, which also goes on while the wizard is hidden. */
export function useFirmwareWizard(ext: UpdatableExt, onClose: () => void) {
  const { firmware, appContext, ui } = ext;
  const { status } = firmware.run;
  const currentStep = ref<FirmwareUpdateStep>(CHANGE_LOG);
  const toast = (icon: string, message: string) => ui.showOvdToast({ icon, message });
  const offer = firmware.checkResult;

  function show() {
    firmware.isShowFirmwareUpdate = true;
    followInstallation().catch((error) => ext.logError('fm:follow', error));
    if (firmware.isUpdatingFirmware) currentStep.value = status.step;
    else if (offer?.appVersionLow) currentStep.value = APP_VERSION_LOW;
    else currentStep.value = offer?.forceUpdate ? CHANGE_LOG_FORCE : CHANGE_LOG;
  }

  /** A user who is offered an update that is already being installed might switch the machine off. */
  async function followInstallation() {
    const { isForAccessories, lock, run } = firmware;
    // Nobody could tell afterwards whether accessories have taken their update.
    if (!offer?.shouldUpdate || isForAccessories) return;
    const isUnderWay = run.isToldToInstall || (await run.isInstalling());
    if (isUnderWay && !lock.isHeld && firmware.isShowFirmwareUpdate) await run.start({ isUnderWay });
  }

  const taps = watchLateTaps();

  function setWizardStep(step: FirmwareUpdateStep) {
    currentStep.value = step;
    if (step === DOWNLOAD) taps.renew();
    if (firmware.isShowFirmwareUpdate || (step !== SUCCESS && step !== FAILED)) return;
    close();
    if (step === SUCCESS) tellAway('success', 'ipad.firmware.succeeded');
    else tellAway('error', failureText(status.error || 'update'));
  }

  /**
   * Names the machine: a user who takes the message for another machine's might switch that one off while it still installs.
   */
  function tellAway(icon: string, message: string) {
    toast(icon, [ext.shownName, translate(message)].filter(Boolean).join(': '));
  }

  function close() {
    firmware.isShowFirmwareUpdate = false;
    onClose();
  }

  function cancel() {
    if (currentStep.value === CHANGE_LOG)
      ext.updateDeviceInfo({ confirmFirmwareRemindLaterTime: Date.now() });
    close();
  }

  /**
   * The second tap of a double tap on "update now" must not hide the wizard: the user would not see the update, and might
   * switch the machine off.
   */
  function hide() {
    if (!taps.isLate()) firmware.isShowFirmwareUpdate = false;
  }

  /** Only one call at a time: for a second tap, the user's own update would look like somebody else's. */
  const updateNow = singleFlight(async () => {
    if (!ext.deviceInfo.connected) return toast('info', 'device.firmware.empty_ext');
    if (firmware.way.needsLan && isCloudOnlyLink(ext)) {
      return toast('info', 't7k_app.available_processing_equipment');
    }
    const refuse = () => toast('warning', 'device.firmware.busy_tips');
    const isBusy = ext.isInUse || ext.isCanUpgradeFirmware?.(false) === false;
    if (isBusy || (await firmware.run.isInstalling())) return refuse();
    // A check that has found nothing may have come too early, before the accessories were connected again.
    const isDoubtful = currentStep.value === FAILED || firmware.checkResult === null;
    if (isDoubtful && (await isInstalledMeanwhile())) {
      toast('success', 'device.firmware.latest_firmware');
      return close();
    }
    if (!ext.checkFirmwareUpdateResult.latestVersion) return;
    try {
      await firmware.run.start();
    } catch {
      // The machine is busy with something else. Failures of the update itself are shown by its status.
      refuse();
    }
  });

  /**
   * Checks again before another try: the machine may have finished after all, another phone may have updated it, or the
   * maker may have corrected the package.
   */
  async function isInstalledMeanwhile() {
    try {
      await ext.initDeviceInfo();
      return !(await ext.checkFirmwareShouldUpdate(true, true));
    } catch (error) {
      ext.logError('fm:check before another try', error);
      if (firmware.checkResult === null) toast('error', 'setting.check_update_fail');
      return false;
    }
  }

  function updateAppNow() {
    const address = appContext.getCheckSoftVersionInfo?.()?.downloadUrl?.[0] ?? '';
    ext.logInfo('updateAppNow', address);
    if (hostPage.__PAD_CUSTOM_BUILD__) appContext.updateT7kAppVersion();
    else void hostPage.QoApi?.updateAppVersion(address);
    close();
  }

  const actions: Record<WizardAction, () => unknown> = { updateNow, updateAppNow, hide, cancel, close };

  const screen = computed(() =>
    wizardScreens[currentStep.value]({
      t: translate,
      appVersion: firmware.appVersion,
      currentVersion: versionText(ext.deviceInfo.version),
      latestVersion: offer?.latestVersion ?? '',
      releaseNotes: releaseNotes(offer?.changeLog, appContext.localLang),
      percent: status.progress,
      failType: status.error || 'update',
    }),
  );

  onMounted(show);
  // Every step is followed, so that a hidden wizard doesn't miss the end.
  watch(
    () => status.step,
    (step) => {
      if (step !== CHANGE_LOG) setWizardStep(step);
    },
    { flush: 'sync' },
  );

  return {
    screen,
    percent: computed(() => status.progress),
    isShown: computed(() => firmware.isShowFirmwareUpdate),
    act: (action: WizardAction | undefined) => {
      Promise.resolve(action && actions[action]()).catch((error) => ext.logError('fm:wizard', error));
    },
  };
}
