import { expect, test } from 'vitest';
import { sharedMessages } from '@/ext-framework/messages/shared-messages';
import { sabloMessages } from './sablo-messages';

test.each(Object.keys(sharedMessages))('in %s, an alarm names its code', (locale) => {
  expect(sabloMessages[locale]?.['qx14_1.content']).toContain('Qx14 1');
});
