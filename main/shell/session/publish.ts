/** Puts the user manager where the native side looks for it. */
import { userManager } from './user-manager';

Object.assign(globalThis, { _userManager: userManager });
