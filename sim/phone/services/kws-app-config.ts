import { answer, type NativeService, type PhoneContext } from '../service';

/** What the surrounding app tells the page about itself, and what it hears of the page's sign-ins. */
export function kwsAppConfigService(phone: PhoneContext): NativeService {
  const notice = (method: string) => () => {
    phone.notices.push({ service: 'kwsAppConfigService', method, value: undefined, time: Date.now() });
    return true;
  };
  /** The logins that the page had from here. It repeats them later, when another one may hold already. */
  const ownLogins = new Set<string>();
  return {
    getUToken: () => {
      ownLogins.add(phone.login.token);
      return phone.login.token;
    },
    /** The message of a sign-out is empty. */
    updateToken: ([message]: [string]) => {
      const { token } = JSON.parse(message);
      if (!token || !ownLogins.has(token)) phone.login.token = token;
      return true;
    },
    getEnv: answer('production'),
    getLanguage: answer('en'),
    serviceDidSetup: notice('serviceDidSetup'),
    notifyUTokenExpired: notice('notifyUTokenExpired'),
  };
}
