/*
 * Checks that, with no update module registered, the update request goes to the phone with an
 * empty argument.
 */
import { expect, it, vi } from 'vitest';
import { QoApi } from '@/main/services/facade';
import { ModalService } from './modal-service';

it('has the phone update the app, which brings no popup of its own', () => {
  const update = vi.spyOn(QoApi.app, 'updateAppVersion').mockResolvedValue(true);
  new ModalService().updateT7kAppVersion();
  expect(update).toHaveBeenCalledWith('');
});
