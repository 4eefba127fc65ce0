import { defineStore } from 'pinia';
import { customRef } from 'vue';
import { getEnv } from '../environment/environment';
import { userManager } from '../session/user-manager';
import { getServerOptions } from './server-options';

/** A store's getter would keep its value, while other web views sign in and out. */
const utoken = customRef<string>(() => ({ get: () => userManager.token, set() {} }));

/** The signed-in user for everybody who reaches stores by their id. */
export const useLoginService = defineStore('loginService', () => ({
  utoken,
  requestUserInfo: () => userManager.requestUserInfo(),
  logout: () => userManager.logout(),
  getUserInfo: () => userManager.getUserInfo(),
  setAccount: () => userManager.setAccount(),
  updateUToken: (token: string) => userManager.updateUToken(token),
  getCurrentServerName: () => getServerOptions().find(({ env }) => env === getEnv())?.name ?? '',
}));
