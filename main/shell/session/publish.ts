/** Puts the user manager where the native side looks for it, and keeps it in step with other web views. */
import { LifecycleListeners } from '../app/lifecycle-listeners';
import { userManager } from './user-manager';

Object.assign(globalThis, { _userManager: userManager });

/** They sign in and out by the same storage: reading it anew brings the change. */
const look = () => void userManager.token;
addEventListener('storage', look);
LifecycleListeners.add('@orvel/session', look);
