/*
 * Checks that slot 0 holds the values typed by hand while 0 is selected, and becomes a copy of a
 * stored material once that is chosen, with the app and the press agreeing after both writes.
 */
import { expect, test } from 'vitest';
import { startPresses } from './test-press';

const { connect } = await startPresses();

test('a press works with values that are typed by hand, until one of its materials is chosen', async () => {
  const { ext, machine } = await connect();
  const used = () => ext.getProcessConfigs('hotpress').material!.find(({ index }) => index === 0);
  await ext.setSelectAndConfig('hotpress', 0, [{ index: 0, Temp: 185, Time: 25 }]);
  expect(used()).toMatchObject({ Temp: 185, Time: 25 });
  expect(machine.configs.hotpress).toEqual(ext.getProcessConfigs('hotpress'));
  await ext.setSelect('hotpress', 2);
  expect(used()).toMatchObject({ name: 'Mug', Temp: 160, Time: 10 });
  expect(machine.configs.hotpress).toEqual(ext.getProcessConfigs('hotpress'));
});
