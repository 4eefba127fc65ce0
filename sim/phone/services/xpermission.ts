import { answer, type NativeService, type PhoneContext } from '../service';

/** The permissions of the app. The user has already been asked for all of them. */
export const xpermission = ({ access }: PhoneContext): NativeService => ({
  isLocationOpen: () => access.location,
  isAccuracyLocationOpen: () => access.isLocationPrecise,
  openLocationPage: answer(true),
  openAppPermissionPage: answer(true),
  isGrantedLocationPermission: () => access.mayUseLocation,
  grantLocationPermission: () => access.mayUseLocation,
  isGrantedCameraPermission: () => access.mayUseCamera,
  grantCameraPermission: () => access.mayUseCamera,
  isGrantedInternetPermission: () => access.mayUseNetwork,
  grantInternetPermission: () => access.mayUseNetwork,
  isGrantedPhotoPermission: answer(true),
  grantPhotoPermission: answer(true),
});
