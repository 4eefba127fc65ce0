import { withTimeout } from '@/common/timing';
import { createLogger } from '@/main/bridge/logger';
import { cloudCaptcha } from '@/main/settings';

const logger = createLogger('[CloudCaptcha]');

interface Nvc {
  getNVCValAsync(callback: (value: string) => void): void;
}

interface NvcLoader {
  use(name: 'nvc', callback: (module: { init(options: object): Nvc }) => void): void;
}

declare global {
  var nvc: Nvc | undefined;
  /** The provider's loader, which exists after its script has run. */
  var AWSC: NvcLoader | undefined;
}

const UNAVAILABLE = { code: 1002, message: '阿里云人机交互脚本加载失败' };
const SCRIPT_ID = 'alicloudNCPC';
const TIMEOUT = 30_000;

/** Completes when the captcha can be used, or the script can't be loaded. Without it, only signing in with a captcha fails. */
export function loadNvcScript(): Promise<void> {
  document.getElementById(SCRIPT_ID)?.remove();
  const script = document.createElement('script');
  script.id = SCRIPT_ID;
  script.async = true;
  script.src = cloudCaptcha.scriptUrl;
  return new Promise((resolve) => {
    script.onload = () => {
      // Some networks answer with their own sign-in page.
      if (!globalThis.AWSC) return resolve();
      globalThis.AWSC.use('nvc', (module) => {
        globalThis.nvc = module.init({ appkey: cloudCaptcha.appkey, scene: cloudCaptcha.scene });
        resolve();
      });
    };
    script.onerror = () => {
      logger.error('请求阿里云人机交互脚本失败');
      resolve();
    };
    document.head.append(script);
  });
}

async function readToken(): Promise<string> {
  // The phone may have been offline when the app was started.
  if (!globalThis.nvc) await loadNvcScript();
  const { nvc } = globalThis;
  if (!nvc) throw UNAVAILABLE;
  return new Promise((resolve) => nvc.getNVCValAsync(resolve));
}

export const getNVCToken = (): Promise<string> => withTimeout(readToken, TIMEOUT, UNAVAILABLE);
