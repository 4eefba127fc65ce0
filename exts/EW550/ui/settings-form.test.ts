import { expect, test } from 'vitest';
import { processForm, readProcessForm } from './settings-form';

test('a material is also chosen beside a list', () => {
  const form = { ...processForm, configs: '[]', hotpressSelect: '3' };
  expect(readProcessForm(form)).toEqual({ hotpress: { select: 3, material: [] } });
});
