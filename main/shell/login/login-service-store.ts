import { defineStore } from 'pinia';
import { getEnv } from '../environment/environment';
import { type UserInfo, userManager } from '../session/user-manager';
import { getServerOptions } from './server-options';

/** The signed-in user for everybody who reaches stores by their id. */
export const useLoginService = defineStore('loginService', {
  getters: {
    utoken: () => userManager.getUToken().value ?? '',
  },
  actions: {
    requestUserInfo: () => userManager.requestUserInfo(),
    logout: () => userManager.logout(),
    getUserInfo: (): UserInfo | undefined => userManager.getUserInfo(),
    setAccount: () => userManager.setAccount(),
    updateUToken: (token: string) => userManager.updateUToken(token),
    getCurrentServerName: (): string => getServerOptions().find(({ env }) => env === getEnv())?.name ?? '',
  },
});
