import { answer, type NativeService, type PhoneContext } from '../service';

/** What the surrounding app tells the page about itself, and what it hears of the page's sign-ins. */
export function kwsAppConfigService(phone: PhoneContext): NativeService {
  const notice = (method: string) => () => {
    phone.notices.push({ service: 'kwsAppConfigService', method, value: undefined, time: Date.now() });
    return true;
  };
  return {
    getUToken: () => phone.login.token,
    /** The message of a sign-out is empty. */
    updateToken: ([message]: [string]) => {
      phone.login.token = JSON.parse(message).token;
      return true;
    },
    getEnv: answer('production'),
    getLanguage: answer('en'),
    serviceDidSetup: notice('serviceDidSetup'),
    notifyUTokenExpired: notice('notifyUTokenExpired'),
  };
}
