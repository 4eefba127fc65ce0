import { answer, type NativeService, type PhoneContext } from '../service';

/** What the surrounding app tells the page about itself. */
export function kwsAppConfigService(phone: PhoneContext): NativeService {
  const notice = (method: string) => () => {
    phone.notices.push({ service: 'kwsAppConfigService', method, value: undefined, time: Date.now() });
    return true;
  };
  return {
    getUToken: answer('desktop-user-token'),
    getEnv: answer('production'),
    getLanguage: answer('en'),
    serviceDidSetup: notice('serviceDidSetup'),
    notifyUTokenExpired: notice('notifyUTokenExpired'),
  };
}
