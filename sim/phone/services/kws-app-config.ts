import { answer, type NativeService, type PhoneContext } from '../service';

/** The native app's information for the page. It also takes the page's sign-ins and sign-outs. */
export function kwsAppConfigService(phone: PhoneContext): NativeService {
  const notice = (method: string) => () => {
    phone.notices.push({ service: 'kwsAppConfigService', method, value: undefined, time: Date.now() });
    return true;
  };
  /** The logins that the page got from here. The page repeats them later, when a newer login may already be valid. */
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
