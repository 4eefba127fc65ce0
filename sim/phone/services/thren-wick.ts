import { answer, type NativeService } from '../service';

/** The theme of the native frame and the brand's font and picture packages, which the cloud would hold. */
export const threnWick = (): NativeService => ({
  setAppTheme: answer(),
  updatePackageData: (_: unknown, caller) => {
    setImmediate(() => caller.push('updatePackageData', { type: 'result', code: 0 }));
    return true;
  },
  cancelUpdatePackageData: answer(true),
});
