/*
 * Adds the sign-in and server selection pages to the application, each loaded when it is first
 * visited.
 */
import { createLogger } from '@/main/bridge/logger';
import type { AppModule } from '../modules/module-manager';
import { loadNvcScript } from './cloud-captcha';
import { useLoginService } from './login-service-store';

const logger = createLogger('[LoginModule]');

export const LoginModule: AppModule = {
  name: 'LoginModule',
  routes: [
    { path: '/login', name: 'login', meta: { name: 'login' }, component: () => import('./views/Login.vue') },
    {
      path: '/server-select',
      name: 'server-select',
      meta: { name: 'server-select' },
      component: () => import('./views/ServerSelect.vue'),
    },
  ],
  async appInit() {
    // Not awaited, so the start doesn't wait for this script.
    void loadNvcScript();
  },
  appInstall() {
    // Creates the store early, because lookups by id find only existing stores.
    useLoginService();
  },
  appCreated() {
    logger.log('login appCreated');
  },
};
