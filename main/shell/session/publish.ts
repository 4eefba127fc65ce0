/** Puts the user manager where the native side expects it, and keeps it in line with other web views. */
import { LifecycleListeners } from '../app/lifecycle-listeners';
import { userManager } from './user-manager';

Object.assign(globalThis, { _userManager: userManager });

/**
 * Other web views sign in and out in the same storage. Some store only the token of a new user, and leave the record of the
 * last one there. So the account service is asked whose token it is.
 */
const look = () => void userManager.confirmUser();
addEventListener('storage', look);
LifecycleListeners.add('@orvel/session', look);
