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

/** Loads the provider's script in the background. Without it, only signing in with a captcha fails. */
export function loadNvcScript(): void {
  const script = document.createElement('script');
  script.id = 'alicloudNCPC';
  script.async = true;
  script.src = cloudCaptcha.scriptUrl;
  script.onload = () => {
    globalThis.AWSC?.use('nvc', (module) => {
      globalThis.nvc = module.init({ appkey: cloudCaptcha.appkey, scene: cloudCaptcha.scene });
    });
  };
  script.onerror = () => logger.error('请求阿里云人机交互脚本失败');
  document.head.append(script);
}

export function getNVCToken(): Promise<string> {
  const { nvc } = globalThis;
  if (!nvc) return Promise.reject({ code: 1002, message: '阿里云人机交互脚本加载失败' });
  return new Promise((resolve) => nvc.getNVCValAsync(resolve));
}
