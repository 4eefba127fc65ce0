/*
 * Lets the captcha script fail first and load later within one test, as the second step needs
 * `nvc` to be still unset.
 */
import { expect, test } from 'vitest';
import { cloudCaptcha } from '@/main/settings';
import { getNVCToken, loadNvcScript } from './cloud-captcha';

test('a phone that was offline when the app was started gets its captcha once it is online', async () => {
  const { scriptUrl } = cloudCaptcha;
  cloudCaptcha.scriptUrl = 'blob:offline';
  // Resolves even though the script can't be loaded; only asking for a token fails.
  await loadNvcScript();
  await expect(getNVCToken()).rejects.toMatchObject({ code: 1002 });
  const provider =
    "AWSC = { use: (_, give) => give({ init: () => ({ getNVCValAsync: (take) => take('7') }) }) }";
  cloudCaptcha.scriptUrl = `data:text/javascript,${encodeURIComponent(provider)}`;
  expect(await getNVCToken()).toBe('7');
  cloudCaptcha.scriptUrl = scriptUrl;
});
