/*
 * Describes, as plain data, what the firmware dialog shows at each step of an update. A caller
 * looks up the current step in the table and calls the function found there with the facts of the
 * moment. The screen that comes back has a title, text and, where the step needs them, a picture,
 * a progress display and up to two buttons. A button only names an action and runs nothing itself,
 * so the caller has to carry it out.
 */
import type { FirmwareFailReason, FirmwareUpdateStep } from '../firmware-update';
import downloadPicture from './pictures/firmware-download.svg';
import failPicture from './pictures/firmware-fail.svg';
import successPicture from './pictures/firmware-success.svg';

/** Suitable for light and dark pages. */
export const firmwareStepImages = { download: downloadPicture, fail: failPicture, success: successPicture };

/** The values that the screens show. */
export interface WizardFacts {
  t: (key: string, args?: Record<string, unknown>) => string;
  appVersion: string;
  currentVersion: string;
  latestVersion: string;
  releaseNotes: string;
  /** The progress of the download or the upload. */
  percent: number;
  failType: FirmwareFailReason;
}

export type WizardAction = 'updateNow' | 'updateAppNow' | 'hide' | 'cancel' | 'close';

interface WizardButton {
  /** A message key. */
  text: string;
  action: WizardAction;
}

export interface WizardScreen {
  /**
   * A message key that is still to be translated, unlike `lines` and `content`, which hold
   * finished text.
   */
  title: string;
  /** Lines above the release notes. Screens without them have a picture. */
  lines?: string[];
  picture?: string;
  content: string;
  primary?: WizardButton;
  secondary?: WizardButton;
  hasProgress?: boolean;
}

const UPDATE_NOW = { text: 'device.firmware.update_now', action: 'updateNow' } as const;
const CANCEL = { text: 'device.firmware.cancel', action: 'cancel' } as const;
const HIDE = { text: 't7k_app.hide', action: 'hide' } as const;

/**
 * The version is appended directly, so a space or colon before it has to come from the translated
 * text.
 */
const runsNow = ({ t, currentVersion }: WizardFacts) => `${t('device.firmware.version')}${currentVersion}`;
const isAvailable = ({ t, latestVersion }: WizardFacts) =>
  t('device.firmware.need_update_firmware', { latestVersion });

/**
 * Serves both `upload` and `updating`. The only button hides the dialog, so these steps offer no
 * way to cancel.
 */
const installing = ({ t, percent }: WizardFacts): WizardScreen => ({
  title: 'device.firmware.update',
  picture: firmwareStepImages.download,
  content: `${t('device.firmware.updating_tip1', { percent })}\n${t('device.firmware.updating_tip2')}`,
  secondary: HIDE,
  hasProgress: true,
});

/**
 * The record type demands a screen for each step, so a new step doesn't compile until it has one.
 */
export const wizardScreens: Readonly<Record<FirmwareUpdateStep, (facts: WizardFacts) => WizardScreen>> = {
  changeLog: (facts) => ({
    title: 'device.firmware.find_new_version',
    lines: [isAvailable(facts), runsNow(facts)],
    content: facts.releaseNotes,
    primary: UPDATE_NOW,
    secondary: CANCEL,
  }),
  // Without a secondary button, this screen offers no refusal, unlike `changeLog`.
  changeLogForce: (facts) => ({
    title: 'device.firmware.find_new_version',
    lines: [isAvailable(facts), facts.t('device.firmware.force_update_firmware_2'), runsNow(facts)],
    content: facts.releaseNotes,
    primary: UPDATE_NOW,
  }),
  // The primary button has an action of its own here, as it gets a new app and must not start the
  // firmware update.
  appVersionLow: (facts) => ({
    title: 'device.firmware.find_new_version',
    picture: firmwareStepImages.download,
    content: [
      `${facts.t('mobile.common.current_software_version')}: v${facts.appVersion}`,
      runsNow(facts),
      facts.t('device.firmware.app_version_low'),
    ].join('\n'),
    primary: { text: 'setting.download_update', action: 'updateAppNow' },
    secondary: CANCEL,
  }),
  download: ({ t, percent }) => ({
    title: 'device.firmware.update',
    picture: firmwareStepImages.download,
    content: t('ipad.firmware.downloading', { percent }),
    secondary: HIDE,
    hasProgress: true,
  }),
  upload: installing,
  updating: installing,
  success: ({ t }) => ({
    title: 'device.firmware.update_success',
    picture: firmwareStepImages.success,
    content: t('ipad.firmware.succeeded'),
    primary: { text: 'device.firmware.done', action: 'close' },
  }),
  // Retry uses the same action as the first "update now", so the caller needs no separate path for
  // it.
  failed: ({ t, failType }) => ({
    title: 'device.firmware.update',
    picture: firmwareStepImages.fail,
    content: t(failureText(failType)),
    primary: { text: 'device.firmware.retry', action: 'updateNow' },
    secondary: CANCEL,
  }),
};

/**
 * Only a failed download has its own text, and any other reason gets the general one. The table
 * above can use this constant before its declaration because its functions run only after the
 * module has loaded.
 */
export const failureText = (failType: FirmwareFailReason) =>
  failType === 'download' ? 'device.firmware.download_fail' : 'device.firmware.failed';
