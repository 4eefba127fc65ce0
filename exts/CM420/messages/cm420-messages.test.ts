/*
 * Checks, for each locale of the shared messages, that alarms 5047 and 5048 repeat the texts of
 * 5002, while the text of 5046 contains its own code.
 */
import { expect, test } from 'vitest';
import { sharedMessages } from '@/ext-framework/messages/shared-messages';
import { cm420Messages } from './cm420-messages';

test.each(Object.keys(sharedMessages))('in %s, any alarm of a hot laser head has it cool down', (locale) => {
  const texts = cm420Messages[locale]!;
  for (const code of ['5047', '5048']) {
    expect(texts[`device_cm420_${code}`]).toBe(texts.device_cm420_5002);
    expect(texts[`device_cm420_${code}_content`]).toBe(texts.device_cm420_5002_content);
  }
  expect(texts.device_cm420_5046).toContain('5046');
});
