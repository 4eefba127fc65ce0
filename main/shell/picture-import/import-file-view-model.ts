/*
 * Turns the choice of an import source into the path of a file that can be imported. An
 * ImportFileEvent sent to the view model ends in handleImportFile, which asks for the camera
 * permission if needed, opens the picker and checks the chosen path with isImportable. Only the
 * path is passed on, as the importSuccess effect, while a file of the wrong kind ends in a toast.
 */
import { createLogger } from '@/main/bridge/logger';
import { QoApi } from '@/main/services/facade';
import { openFileDialog } from '@/main/services/file/page-files';
import { trackEvent } from '../analytics/tracking';
import { AnalyticsEvent } from '../analytics/vocabulary';
import { AppType, vyxApp } from '../app/vyx-app';
import { BaseViewModel } from '../pages/view-model';
import { imageImportTable } from './bitmap-loader';

const logger = createLogger('[ImportFile]');

export const ImportKind = { CAMERA: 0, ALBUM: 1, IMAGE_FILE: 2, PROJECT: 3, PROJECT_OR_IMAGE: 4 } as const;
export type ImportKind = (typeof ImportKind)[keyof typeof ImportKind];

/**
 * PROJECT has no entry, so no click is tracked for it.
 */
const TRACKED_ELEMENTS: Partial<Record<ImportKind, string>> = {
  0: 'camera',
  1: 'image',
  2: 'file',
  4: 'vyxFile',
};

const CAMERA_TEXTS = {
  [AppType.App]: ['mobile.toast.camera_not_authorized', 'mobile.toast.camera_not_authorized_text'],
  [AppType.Pad]: ['ipad.editor.camera_title', 'ipad.editor.camera_content'],
} as const;

export class ImportFileEvent {
  constructor(readonly type: ImportKind) {}
}

/** Whether a chosen file is of the wanted kind. */
export function isImportable(kind: ImportKind, path: string): boolean {
  // A name without a dot is taken whole. Lower case lets a.PNG match the key png.
  const extension = path.split('.').pop()!.toLowerCase();
  const isProject = path.endsWith('.vyx');
  // Own keys only, so that an inherited name such as constructor doesn't count as a picture type.
  const isImage = Object.hasOwn(imageImportTable, extension);
  if (kind === ImportKind.PROJECT) return isProject;
  if (kind === ImportKind.IMAGE_FILE) return isImage;
  // CAMERA and ALBUM take any path: a.heic passes for ALBUM although the table has no heic.
  return kind !== ImportKind.PROJECT_OR_IMAGE || isProject || isImage;
}

export function selectFileByType(type: ImportKind): Promise<string | undefined> {
  return openFileDialog([], type) as Promise<string | undefined>;
}

/** Lets the user choose a photo, picture or project in the phone's pickers, and passes its path on. */
export class ImportFileViewModel extends BaseViewModel<
  { showLoading: boolean },
  { importSuccess: { filePath: string } }
> {
  protected createState() {
    return { showLoading: false };
  }

  protected setEventHandler(): void {
    this.registerEventHandler(ImportFileEvent, ({ type }) => this.handleImportFile(type));
  }

  async handleImportFile(kind: ImportKind): Promise<void> {
    const elementId = TRACKED_ELEMENTS[kind];
    if (elementId) trackEvent(AnalyticsEvent.addProjectClick, { elementId });
    if (kind === ImportKind.CAMERA && !(await this.hasCameraPermission())) {
      this.offerPermissionPage();
      return;
    }
    try {
      const filePath = await selectFileByType(kind);
      // An empty answer ends the import without a message.
      if (!filePath) return;
      if (isImportable(kind, filePath)) {
        this.updateState({ showLoading: true });
        this.sendEffect({ importSuccess: { filePath } });
      } else {
        vyxApp.modal?.showToast({ message: 'mobile.projects.not_support_import_file' });
      }
    } catch (error) {
      // A picker that rejects is treated like an empty answer, so the user sees no error.
      logger.log('nothing selected', error);
    } finally {
      this.updateState({ showLoading: false });
    }
  }

  async hasCameraPermission(): Promise<boolean> {
    // A failed request counts as a refusal, so the caller can still offer the settings page.
    const answer: unknown = await QoApi.permission.grantCameraPermission().catch((error) => {
      logger.log('no camera', error);
      return false;
    });
    // The native side returns the text "undefined" if the user has refused.
    return answer !== 'undefined' && Boolean(answer);
  }

  private offerPermissionPage(): void {
    const [title, content] = CAMERA_TEXTS[vyxApp.appType];
    vyxApp.modal?.showTipModal({
      title,
      content,
      confirmTxt: 'ipad.editor.go_system_setting',
      cancelTxt: 'ipad.editor.know',
      hasCancel: true,
      // handleImportFile has already returned by then, so the user has to start the import again.
      onConfirm: () => void QoApi.permission.openAppPermissionPage(),
    });
  }
}
