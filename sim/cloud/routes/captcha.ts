/*
 * Serves scripts and pages that offer the globals and callbacks the app expects from captcha
 * providers. Apart from the nvc script, which hands out its value at once, they fetch
 * `/sim/switches` at the moment of the check and turn `captchaPasses` into a fixed value or into
 * that provider's own kind of failure: a callback, a thrown error or a message to the parent
 * window. The values carry no meaning, because the ticket route looks at the switch alone.
 */
import { type CloudCall, type CloudRoutes, RawReply } from '../route';

const script = (text: string) => new RawReply('text/javascript', text);
/**
 * The text goes in as markup, so a caller can pass a whole script element.
 */
const page = (text: string) =>
  new RawReply('text/html; charset=utf-8', `<!doctype html><meta charset="utf-8">${text}`);

/** Reads the switch when the page asks, so that one page can see both answers. */
const askCloud = ({ origin }: CloudCall) =>
  `fetch('${origin}/sim/switches').then((reply) => reply.json()).then(({ captchaPasses }) => captchaPasses)`;

/** Stand-ins for the captcha providers' scripts and for the captcha page of the account host. */
export const captchaRoutes: CloudRoutes = {
  'GET captcha/nvc.js': () =>
    script(`
      window.AWSC = { use: (name, ready) => ready({ init: () => ({ getNVCValAsync: (call) => call('nvc-value') }) }) };
    `),

  'GET captcha/aliyun.js': (call) =>
    script(`
      window.initAliyunCaptcha = (options) => {
        const verify = () => ${askCloud(call)}.then((passes) => passes ? options.success('captcha-value') : options.fail());
        document.querySelector(options.button).addEventListener('click', verify);
        options.getInstance({ show: verify });
      };
    `),

  'GET captcha/recaptcha.js': (call) =>
    script(`
      window.grecaptcha = {
        ready: (call) => call(),
        execute: () => ${askCloud(call)}.then((passes) => {
          if (!passes) throw new Error('refused');
          return 'recaptcha-value';
        }),
      };
    `),

  'GET passport-web/google_recaptcha.html': (call) =>
    page(`<script>
      ${askCloud(call)}.then((passes) => parent.postMessage(
        passes ? { type: 'recaptcha-token', token: 'recaptcha-value' } : { type: 'recaptcha-error', error: { code: 10119 } },
        '*',
      ));
    </script>`),

  'GET passport-web/policy.html': () => page('<title>Policy</title><h1>Policy</h1>'),
  'GET passport-web/terms.html': () => page('<title>Terms</title><h1>Terms</h1>'),
  'GET passport-web/index.html': () => page('<title>Account</title><h1>Account</h1>'),
};
