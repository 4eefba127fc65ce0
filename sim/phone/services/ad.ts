import { answer, type NativeService } from '../service';

/** The maker's own tablets. This phone is none of them. */
export const ad = (): NativeService => ({
  is12Inch: answer(false),
  is32Inch: answer(false),
  appHasNewVersion: answer(false),
  cancelDownload: answer(true),
  enableBar: answer(true),
  goToSystemApp: answer(false),
  restartApp: answer(false),
});
