/*
 * Checks signing in, signing out and expired logins against a simulated cloud and phone. The tests
 * share one page with its local storage and must run in order: most of them begin on the sign-in
 * page that the one before left open. Routes hold a request back while the page is left, tapped or
 * given another login, and only then let it go on, which makes races happen the same way each
 * time.
 */
import type { Route } from 'playwright';
import { afterEach, expect, inject, test } from 'vitest';
import { startCloud } from './harness/cloud';
import { openPage } from './harness/page';
import { startPhone } from './harness/phone';

const phone = await startPhone();
const cloud = await startCloud(phone.address);
/**
 * The page comes from the address of the sources, so that later tests can import its modules by
 * their paths.
 */
const { page, errors } = await openPage(phone.address, cloud.url, { url: inject('sourceUrl') });

const button = (name: string) => page.getByRole('button', { name, exact: true });
const message = () => page.getByRole('alert').innerText();

async function signIn(account: string, password: string) {
  await page.fill('#account', account);
  await page.fill('#password', password);
  await button('Sign in').click();
}

// The list gathers errors over the whole file, so an error also fails the tests that follow.
afterEach(() => expect(errors).toEqual([]));

test('the menu leads to the sign-in page and back', async () => {
  await button('打开登录').click();
  await page.getByText('Welcome back').waitFor();
  await page.goBack();
  // Opened a second time because the next test starts on this page.
  await button('打开登录').click();
  await page.getByText('Welcome back').waitFor();
});

test('a wrong password is reported, and after the third one a captcha is asked for', async () => {
  // Three characters fail the length check. The attempts below, such as `wrong-0` with its seven,
  // pass it and get the cloud's refusal instead.
  await signIn('demo@orvel.test', '123');
  expect(await message()).toBe('The password has 6 to 20 characters');
  for (let attempt = 0; attempt < 3; attempt++) {
    await signIn('demo@orvel.test', `wrong-${attempt}`);
    await page.getByText('Wrong account or password').waitFor();
  }
  // Even the right password brings the captcha now, and the login goes through only after it is
  // solved and the button is pressed again.
  await signIn('demo@orvel.test', 'orvel123');
  const captcha = page.getByRole('checkbox', { name: 'I am not a robot' });
  await captcha.click();
  await captcha.waitFor({ state: 'detached' });
  // A second tap while the store is being asked for must not cause a second login.
  let logins = 0;
  await page.route('**/user/login', (route) => {
    logins++;
    // `fallback` hands the request on to routes added earlier or to the network, so counting
    // changes nothing about the login.
    return route.fallback();
  });
  const tapAgain = async (route: Route) => {
    // The event is dispatched directly, since a normal click would wait for the button to be
    // ready, which it may not be while this route holds the request.
    await page.locator('.login-form__submit').dispatchEvent('click');
    await route.fallback();
  };
  await page.route('**/admin/store', tapAgain, { times: 1 });
  await button('Sign in').click();
  await button('打开登录').waitFor();
  expect(logins).toBe(1);
  expect(await page.evaluate(() => [localStorage.uToken !== '', localStorage.storeId])).toEqual([
    true,
    '1001',
  ]);
});

test('an account without a store is signed out again', async () => {
  await button('打开登录').click();
  await signIn('admin@orvel.test', 'orvel123');
  await page.getByText('Please sign in with a store account').waitFor();
  // The key has to be gone, not merely empty, for the user to count as signed out here.
  expect(await page.evaluate(() => localStorage.uToken)).toBeUndefined();
});

test('an account whose store the cloud does not know is signed out again, too', async () => {
  const [user] = cloud.state.users;
  const { storeId } = user!;
  // Changes the cloud's own record, so the login succeeds and only the store cannot be found. The
  // number is put back at the end because later tests sign in with this account.
  user!.storeId = '';
  await signIn('demo@orvel.test', 'orvel123');
  await page.getByText('No network connection').waitFor();
  expect(await page.evaluate(() => localStorage.uToken)).toBeUndefined();
  user!.storeId = storeId;
});

test('a user who leaves the page before the answer has come is not signed in', async () => {
  // Holds the login request until the menu is showing again, so the answer is sure to find the
  // page left.
  const leave = async (route: Route) => {
    await page.goBack();
    await button('打开登录').waitFor();
    await route.fallback();
  };
  await page.route('**/user/login', leave, { times: 1 });
  // The wait is set up before signing in, as an event that fires earlier would be missed.
  const answer = page.waitForEvent('requestfinished', (request) => request.url().endsWith('/user/login'));
  await signIn('demo@orvel.test', 'orvel123');
  await answer;
  // Gives the page time to handle the answer. Without the pause the check could pass before a
  // wrongly kept login was stored.
  await page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 50)));
  expect(await page.evaluate(() => localStorage.uToken)).toBeUndefined();
  await button('打开登录').click();
});

test('a user who has gone on stays signed in, though his store never answers', async () => {
  const leave = async (route: Route) => {
    await page.goBack();
    await button('打开登录').waitFor();
    await route.abort('timedout');
  };
  // A store left by someone else must not be taken over by the new login. The check below expects
  // a token together with an empty store, not this text.
  await page.evaluate(() => localStorage.setItem('storeId', 'of another user'));
  await page.route('**/admin/store', leave, { times: 1 });
  const failure = page.waitForEvent('requestfailed', (request) => request.url().endsWith('/admin/store'));
  await signIn('demo@orvel.test', 'orvel123');
  await failure;
  await page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 50)));
  expect(await page.evaluate(() => [Boolean(localStorage.uToken), localStorage.storeId])).toEqual([true, '']);
  // Signs out by hand, so that the next test starts without a login.
  await page.evaluate(() => localStorage.removeItem('uToken'));
  await button('打开登录').click();
});

test('a late refusal of an old login does not end a newer one', async () => {
  const newer = cloud.state.signIn(cloud.state.users[0]!);
  // While the store request waits, the page's token is exchanged for a newer one and the cloud
  // forgets the older. The request then goes on with the old token and is refused, when the stored
  // login is already another.
  const renew = async (route: Route) => {
    const older = await page.evaluate((token) => {
      const { uToken } = localStorage;
      localStorage.uToken = token;
      return uToken;
    }, newer);
    cloud.state.tokens.delete(older);
    await route.fallback();
  };
  await page.route('**/admin/store', renew, { times: 1 });
  const answer = page.waitForEvent('requestfinished', (request) => request.url().endsWith('/admin/store'));
  await signIn('demo@orvel.test', 'orvel123');
  await answer;
  await page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 50)));
  // Clearing the storage on any refusal would remove the newer token too; it must still be there.
  expect(await page.evaluate(() => localStorage.uToken)).toBe(newer);
  await page.evaluate(() => localStorage.removeItem('uToken'));
});

test('the language changes while the page is open', async () => {
  await page.evaluate(() => globalThis._localization.updateLocal('zh'));
  await page.getByText('欢迎回来').waitFor();
  // Back to English, as the next test looks for `Global Server`.
  await page.evaluate(() => globalThis._localization.updateLocal('en'));
  await page.getByText('Welcome back').waitFor();
});

test('another server is chosen and stays', async () => {
  await page.getByText('Global Server').click();
  await page.getByText('中国服务器').click();
  // The button carrying the new name shows that the choice has been taken over, before the stored
  // value is read.
  await page.getByRole('button', { name: /中国服务器/ }).waitFor();
  expect(await page.evaluate(() => localStorage.testEnv)).toBe('production_cn');
});

test('a sign-in of another web view counts at once', async () => {
  const token = `(async () => {
    const { ModuleBridge } = await import('/main/shell/session/module-bridge.ts');
    // The page may have taken the phone's login meanwhile.
    localStorage.removeItem('uToken');
    const before = ModuleBridge.getUToken();
    localStorage.setItem('uToken', 'of another page');
    return [before, ModuleBridge.getUToken()];
  })()`;
  // The second value is read right after the write, without a reload or an event between, so a
  // token remembered from the first read would fail here.
  expect(await page.evaluate(token)).toEqual(['', 'of another page']);
});

test('an expired login is reported to the phone once', async () => {
  // The cloud knows nothing of the login before, and the page would first try another one of the phone.
  const token = cloud.state.signIn(cloud.state.users[0]!);
  // Phone and page hold the same token, so the page finds no other login at the phone to try when
  // this one is refused.
  phone.login.token = token;
  await page.evaluate((login) => localStorage.setItem('uToken', login), token);
  // The device layer, which comes after the first page, leaves the login to the phone. It may have asked by the one before.
  await page.waitForFunction(() => 'KWS' in globalThis);
  const isBusy = `import('/main/shell/session/module-bridge.ts').then(
    ({ ModuleBridge }) => ModuleBridge.tokenExpiredHandling,
  )`;
  // An expiry still being handled could swallow or add a report, so the test waits until none is
  // under way before it lets the logins expire.
  await expect.poll(() => page.evaluate(isBusy)).toBe(false);
  cloud.state.switches.loginsExpired = true;
  // Drops earlier messages, so that only reports caused by the four requests below are counted.
  phone.notices.length = 0;
  // As a text: the test runner would rewrite the import.
  await page.evaluate(`(async () => {
    const { getRequest } = await import('/main/shell/http/service-clients.ts');
    for (let i = 0; i < 4; i++) {
      await getRequest('default')({ url: '/v2/store/admin/store' });
      await new Promise((resolve) => setTimeout(resolve, 50));
    }
  })()`);
  // The device layer sends the phone other messages while it starts.
  const reports = () => phone.notices.filter(({ method }) => method === 'notifyUTokenExpired').length;
  // By now all four requests have been answered, 50 ms apart, so a report for each refusal would
  // give 4 instead of 1.
  await expect.poll(reports).toBe(1);
});
