/*
 * Signs users in with password and captcha ticket, and answers who the holder of a token is. A
 * captcha route issues a ticket while the switch allows it, a login may then spend that ticket,
 * and the token it returns identifies the user in later calls.
 */
import { randomUUID } from 'node:crypto';
import { type CloudCall, type CloudRoutes, Refusal, signedInUser } from '../route';
import type { CloudUser } from '../state';

function userRecord({ uuid, email, accountType, storeId }: CloudUser) {
  return { uuid, email, enterpriseUser: { accountType, enterpriseID: Number(storeId) } };
}

function signIn({ body, cloud }: CloudCall) {
  const user = cloud.users.find(({ email }) => email === body.account);
  if (!user) throw new Refusal(10103, 'no such account');
  // `delete` tells whether the ticket existed and uses it up in the same step. This comes before
  // the password check, so a wrong password costs the ticket too.
  if (cloud.needsCaptcha(user) && !cloud.tickets.delete(body.ticket))
    throw new Refusal(10108, 'captcha needed');
  if (user.password !== body.password) {
    user.wrongPasswords++;
    throw new Refusal(10110, 'wrong password');
  }
  return { utoken: cloud.signIn(user), user: userRecord(user) };
}

function ticket({ cloud }: CloudCall) {
  if (!cloud.switches.captchaPasses) throw new Refusal(10119, 'captcha refused');
  return { ticket: cloud.newTicket(), nonce: randomUUID() };
}

export const accountRoutes: CloudRoutes = {
  'POST passport/v1/user/login/nonce': () => ({ nonce: randomUUID() }),
  'POST passport/v1/user/login': signIn,
  'POST passport/v1/captcha/nonce': () => ({ nonce: randomUUID() }),
  'POST passport/v1/captcha/ticket': ticket,
  'POST passport/v1/captcha/nvc-ticket': ticket,
  'GET passport/v1/user/basic': (call) => userRecord(signedInUser(call)),
  'GET store/v2/store/admin/store': (call) => ({ id: signedInUser(call).storeId }),
};
