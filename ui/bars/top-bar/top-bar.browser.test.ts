/*
 * Mounts a top bar with two icons under the German locale and compares the labels of its two
 * buttons.
 */
import { expect, onTestFinished, test } from 'vitest';
import { Locale } from '../../foundation/locale';
import { deDE } from '../../locales/de-DE';
import { enUS } from '../../locales/en-US';
import { mountForTest } from '../../mount-for-test';
import TopBar from './TopBar.vue';

test('a screen reader names the icons in the user’s language', () => {
  Locale.use('de-DE', deDE);
  const { container, unmount } = mountForTest(TopBar, { leftIcon: 'arrow-left', rightIcon: 'close' });
  // This also runs after a failed expectation, so German doesn't stay on for later tests.
  onTestFinished(() => {
    unmount();
    Locale.use('en-US', enUS);
  });
  const buttons = [...container.querySelectorAll('[role=button]')];
  expect(buttons.map(({ ariaLabel }) => ariaLabel)).toEqual(['Zurück', 'Abbrechen']);
});
