import { defineStore } from 'pinia';
import { customRef } from 'vue';
import { getEnv } from '../environment/environment';
import { userManager } from '../session/user-manager';
import { getServerOptions } from './server-options';

/** Not a computed value, as that would be cached while other web views sign in and out. */
const utoken = customRef<string>(() => ({ get: () => userManager.token, set() {} }));

/** The signed-in user, for code that finds stores by their id. */
export const useLoginService = defineStore('loginService', () => ({
  utoken,
  requestUserInfo: () => userManager.requestUserInfo(),
  logout: () => userManager.logout(),
  getUserInfo: () => userManager.getUserInfo(),
  setAccount: () => userManager.setAccount(),
  updateUToken: (token: string) => userManager.updateUToken(token),
  getCurrentServerName: () => getServerOptions().find(({ env }) => env === getEnv())?.name ?? '',
}));
