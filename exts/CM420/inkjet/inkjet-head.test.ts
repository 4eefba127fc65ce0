/*
 * Checks that a report which arrives during a refresh wins over the answers to that refresh.
 */
import { expect, test } from 'vitest';
import type { PartExt } from '../device/cm420-ext';
import { InkjetHead } from './inkjet-head';

test('a cartridge that is taken out while several questions are on their way is out', async () => {
  const slow = async (answer: object) => {
    await Promise.resolve();
    return answer;
  };
  const apis = {
    getPrinterInfo: () => slow({ sn: 'S1' }),
    getPrinterInkStatus: () => slow({ cInkQuantity: 50 }),
    getPrinterTonerStatus: () => slow({ tonerInstall: 1 }),
    getPrinterCapStatus: async () => {
      // The report comes while the other answers still say that the cartridge is in and cyan is at
      // 50 percent; both must lose to it.
      head.loseCartridge();
      return { capStatus: 1 };
    },
  };
  const head = new InkjetHead({ apis, emitExtMsg() {}, logInfo() {}, logWarn() {} } as unknown as PartExt);
  // The refreshes overlap, so each must remember the report for itself.
  await Promise.all([head.refresh(), head.refresh(), head.refresh()]);
  expect(head.info).toMatchObject({ sn: 'S1', tonerInstalled: false, inkCapInPlace: true });
  expect(head.info.cInkQuantity).toBeUndefined();
});
