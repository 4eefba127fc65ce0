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

/** Models with reasons of their own to be busy say so. */
export type UpdatableExt = DeviceExtBase & {
  firmware: FirmwareService;
  isCanUpgradeFirmware?(showsTips: boolean): unknown;
};

const { CHANGE_LOG, CHANGE_LOG_FORCE, APP_VERSION_LOW, DOWNLOAD, SUCCESS, FAILED } = FirmwareUpdateStep;

export function releaseNotes(changeLog: readonly ChangeLogEntry[] = [], locale = ''): string {
  const language = locale.split('-')[0] as 'en';
  return changeLog.map((entry) => entry[language] || entry.en || '').join('\n\n');
}

/** Some machines tell a version for each of their packages. */
function versionText(version: unknown): string {
  if (!Array.isArray(version)) return String(version ?? '');
  return version.map(({ contentVersion }: PackageVersion) => contentVersion).join(',');
}

/** From the release notes to the end of the update, which goes on while nobody looks. */
export function useFirmwareWizard(ext: UpdatableExt, onClose: () => void) {
  const { firmware, appContext, ui } = ext;
  const { status } = firmware.run;
  const currentStep = ref<FirmwareUpdateStep>(CHANGE_LOG);
  const toast = (icon: string, message: string) => ui.showOvdToast({ icon, message });
  const offer = firmware.checkResult;

  function show() {
    firmware.isShowFirmwareUpdate = true;
    if (firmware.isUpdatingFirmware) currentStep.value = status.step;
    else if (offer?.appVersionLow) currentStep.value = APP_VERSION_LOW;
    else currentStep.value = offer?.forceUpdate ? CHANGE_LOG_FORCE : CHANGE_LOG;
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

  /** Whoever takes it for another machine's may switch that one off while it still installs. */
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

  /** Whoever taps "update now" twice wants to see it: behind a hidden one he may switch the machine off. */
  function hide() {
    if (!taps.isLate()) firmware.isShowFirmwareUpdate = false;
  }

  /** A second tap would take the update for somebody else's. */
  const updateNow = singleFlight(async () => {
    if (!ext.deviceInfo.connected) return toast('info', 'device.firmware.empty_ext');
    if (firmware.way.needsLan && isCloudOnlyLink(ext)) {
      return toast('info', 't7k_app.available_processing_equipment');
    }
    const refuse = () => toast('warning', 'device.firmware.busy_tips');
    const isBusy = ext.isInUse || ext.isCanUpgradeFirmware?.(false) === false;
    if (isBusy || (await firmware.run.isInstalling())) return refuse();
    // The last connection has found nothing, perhaps only because accessories were not back yet.
    const isDoubtful = currentStep.value === FAILED || firmware.checkResult === null;
    if (isDoubtful && (await isInstalledMeanwhile())) {
      toast('success', 'device.firmware.latest_firmware');
      return close();
    }
    if (!ext.checkFirmwareUpdateResult.latestVersion) return;
    try {
      await firmware.run.start();
    } catch {
      // The machine is at something else; how an update ends stands in its status.
      refuse();
    }
  });

  /** The machine may have made it after all, another phone have been faster, or the maker have mended the package. */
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
  // Every step counts: a hidden wizard must not miss the end.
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
