import { expect, test } from 'vitest';
import { reactive } from 'vue';
import { mountForTest } from '@/ui/mount-for-test';
import CalibLaserModal from './calibration/CalibLaserModal.vue';
import HeightSettingModal from './focus/HeightSettingModal.vue';

test.each([
  ['calibration', CalibLaserModal],
  ['height', HeightSettingModal],
])('the sheet of the %s goes with its page, and the next page begins without it', (_, sheet) => {
  const ext = reactive({
    page: { calibModalVisible: true } as Record<string, unknown>,
    deviceInfo: { heightSettingShow: true },
    updateReactiveData: (name: string, value: unknown) => void Object.assign(ext.page, { [name]: value }),
    updateDeviceInfo: (info: object) => void Object.assign(ext.deviceInfo, info),
    on() {},
    off() {},
  });
  const shown = () => document.querySelectorAll('.fennow-sheet').length;
  const visit = () => mountForTest(sheet, { ext });
  const first = visit();
  expect(shown()).toBe(1);
  first.unmount();
  const second = visit();
  expect(shown()).toBe(0);
  second.unmount();
});
