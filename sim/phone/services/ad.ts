import { answer, type NativeService } from '../service';

/** Says whether the phone is one of the maker's own tablets, which it is not. */
export const ad = (): NativeService => ({
  is12Inch: answer(false),
  is32Inch: answer(false),
  appHasNewVersion: answer(false),
  cancelDownload: answer(true),
  enableBar: answer(true),
  goToSystemApp: answer(false),
  restartApp: answer(false),
});
