/*
 * Loads a captcha page in a hidden iframe and turns the first result it posts back into a settled
 * promise. The promise rejects on an error message or after 30 seconds. Settling removes neither
 * the frame nor the listener, so the caller has to call remove() afterwards.
 */
import { createLogger } from '@/main/bridge/logger';
import { envConfig } from '../environment/environment';

const logger = createLogger('[Grecaptcha]');

const FRAME_ID = 'recaptcha-iframe';
const TIMEOUT = 30_000;

export interface CaptchaFrame {
  token: Promise<string>;
  remove(): void;
}

/** Gets a token from the account host's captcha page in a hidden frame. */
export function openCaptchaFrame(): CaptchaFrame {
  document.getElementById(FRAME_ID)?.remove();
  const frame = document.createElement('iframe');
  frame.id = FRAME_ID;
  frame.hidden = true;
  frame.src = `${envConfig.passport_web_url}/google_recaptcha.html?sitekey=${envConfig.reCaptchaSitekey}`;
  const listening = new AbortController();
  const token = new Promise<string>((resolve, reject) => {
    // The sign-in error table maps 1002 to the network timeout message.
    const timer = setTimeout(() => reject({ code: 1002 }), TIMEOUT);
    listening.signal.addEventListener('abort', () => clearTimeout(timer));
    const listen = ({ data, source }: MessageEvent) => {
      // Other windows can also send messages to this one. Only those of the frame count.
      if (source !== frame.contentWindow) return;
      if (data?.type === 'recaptcha-token') {
        logger.log('收到 reCAPTCHA token:');
        resolve(data.token);
      } else if (data?.type === 'recaptcha-error') {
        logger.error('reCAPTCHA 错误:', data.error);
        reject(data.error);
      }
    };
    addEventListener('message', listen, { signal: listening.signal });
  });
  // Loading starts here, after the listener is in place.
  document.body.append(frame);
  return {
    token,
    remove() {
      // Drops the message listener and the timer together. A token still pending then never
      // settles.
      listening.abort();
      frame.remove();
    },
  };
}
