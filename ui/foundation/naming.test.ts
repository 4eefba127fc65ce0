/*
 * Checks the names and texts that components get from the kit: class names, translations and
 * custom properties. Most cases use the `dialog` namespace, and the language is shared by the
 * module, so it is set back after each test.
 */
import { afterEach, expect, test } from 'vitest';
import { enUS } from '../locales/en-US';
import { itIT } from '../locales/it-IT';
import { themeVarsToCss } from './config-provider/theme-vars';
import { Locale } from './locale';
import { kitNamespace, type Modifiers } from './naming';

afterEach(() => Locale.use('en-US', enUS));

// A list in first place modifies the block itself. Empty strings and keys with a falsy value add
// no class, so `{ c: true, d: 0 }` gives only `--c`.
test.each<[Modifiers, Modifiers, string]>([
  [undefined, undefined, 'ovd-dialog'],
  ['footer', 'vertical', 'ovd-dialog__footer ovd-dialog__footer--vertical'],
  ['label', ['', { disabled: false }], 'ovd-dialog__label'],
  [['', 'primary'], undefined, 'ovd-dialog ovd-dialog--primary'],
  [['a', ['b', { c: true, d: 0 }]], undefined, 'ovd-dialog ovd-dialog--a ovd-dialog--b ovd-dialog--c'],
  ['value--placeholder', undefined, 'ovd-dialog__value--placeholder'],
])('bem(%j, %j)', (element, modifiers, classes) => {
  expect(kitNamespace('dialog').bem(element, modifiers)).toBe(classes);
});

test('a component’s own text comes before the common one, and a missing one is empty', () => {
  Locale.use('it-IT', itIT);
  const { translate } = kitNamespace('dialog');
  // A key found neither in the component's section nor among the common texts gives an empty
  // string, not undefined.
  expect([translate('additional'), translate('cancel'), translate('nothing')]).toEqual([
    'Aggiuntivo',
    'Annulla',
    '',
  ]);
});

test('theme variables become custom properties in kebab case', () => {
  expect(themeVarsToCss({ buttonBorderRadiusTiny: '0.4rem', calendarDayBackgroundInRange: 'red' })).toEqual({
    '--ovd-button-border-radius-tiny': '0.4rem',
    '--ovd-calendar-day-background-in-range': 'red',
  });
});
