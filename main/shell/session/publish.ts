/** Puts the user manager where the native side expects it, and keeps it in line with other web views. */
import { LifecycleListeners } from '../app/lifecycle-listeners';
import { userManager } from './user-manager';

Object.assign(globalThis, { _userManager: userManager });

/** Other web views sign in and out in the same storage. Reading the token notices their changes. */
const look = () => void userManager.token;
addEventListener('storage', look);
LifecycleListeners.add('@orvel/session', look);
