import { answer, type NativeService } from '../service';

const PERMISSIONS = ['LocationPermission', 'InternetPermission', 'CameraPermission', 'PhotoPermission'];

/** A user who has allowed everything. */
export const xpermission = (): NativeService => ({
  isLocationOpen: answer(true),
  isAccuracyLocationOpen: answer(true),
  openLocationPage: answer(true),
  openAppPermissionPage: answer(true),
  ...Object.fromEntries(
    PERMISSIONS.flatMap((permission) => [
      [`isGranted${permission}`, answer(true)],
      [`grant${permission}`, answer(true)],
    ]),
  ),
});
