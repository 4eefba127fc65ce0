import { expect, test } from 'vitest';
import { processForm, readProcessForm } from './settings-form';

test('the chosen slot is also sent when the materials are typed as a list', () => {
  const form = { ...processForm, configs: '[]', hotpressSelect: '3' };
  expect(readProcessForm(form)).toEqual({ hotpress: { select: 3, material: [] } });
});
