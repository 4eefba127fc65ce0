import { expect, it, vi } from 'vitest';
import { createFakeLaser, useFakePage } from '../fake-laser';

useFakePage();

it.each([Number.NaN, 151, -9])('the head does not go to %s mm above the bed', async (height) => {
  const focusControl = vi.fn();
  const ext = createFakeLaser(undefined, { apis: { focusControl } });
  await expect(ext.focusCalibration.focusMoveZ(height)).rejects.toMatchObject({ code: 'LR_FOCUS_FAIL' });
  await expect(ext.handFocus(height)).rejects.toMatchObject({ code: 'LR_FOCUS_FAIL' });
  expect(focusControl).not.toHaveBeenCalled();
});
