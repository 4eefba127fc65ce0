/*
 * Registers handlers that succeed or throw without needing a device, so that each outcome can be
 * provoked by url alone. Registering them twice in one registry throws.
 */
import { BusinessError } from '@/common/business-error';
import { answer, registerHandler } from './registry';

/** One endpoint for each kind of envelope, to test a native client. */
export function registerDemoEndpoints(): void {
  registerHandler('_demo/echo', async (payload) => answer({ echo: payload, receivedAt: Date.now() }));

  registerHandler('_demo/errorBusiness', async () => {
    throw new BusinessError('_DEMO_BUSINESS_ERROR', 'demo business error', [
      { type: 'toast', data: { text: 'demo business error', type: 'warning' } },
    ]);
  });

  registerHandler('_demo/errorUncaught', async () => {
    // A plain Error has no business code, so the dispatcher answers HANDLER_EXCEPTION with this
    // message.
    throw new Error('demo uncaught exception');
  });

  registerHandler('_demo/successWithHandlers', async () =>
    answer({ ok: true }, [{ type: 'toast', data: { text: 'demo success', type: 'success' } }]),
  );
}
