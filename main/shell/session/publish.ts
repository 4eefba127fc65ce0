/** Puts the user manager where the native side expects it, and keeps it in line with other web views. */
import { LifecycleListeners } from '../app/lifecycle-listeners';
import { userManager } from './user-manager';

Object.assign(globalThis, { _userManager: userManager });

/**
 * Other web views sign in and out in the same storage. They may store only the token of a new user, beside which the record
 * of the last one stays: only the account service tells whose it is.
 */
const look = () => void userManager.confirmUser();
addEventListener('storage', look);
LifecycleListeners.add('@orvel/session', look);
