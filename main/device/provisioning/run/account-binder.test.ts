/*
 * Plays out the ways in which a machine joins the account, or doesn't, and checks which effects
 * reach the UI, in order and without repeats. Each case starts from a real `AccountBinder` with
 * real notices that has sent its code and is waiting; the dialects, account and token are stubs.
 * The case then triggers replies, notices and link loss, and fake time runs until all waits are
 * over.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { AccountBinder, type BinderParts } from './account-binder';
import { BoundDeviceNotices } from './bound-device-notices';
import type { ProvisioningRun } from './provisioning-run';

beforeEach(() => {
  vi.useFakeTimers();
  return () => vi.useRealTimers();
});

/** Returns after the machine was given its bind code. */
async function beginBinding() {
  const notices = new BoundDeviceNotices();
  const told: string[] = [];
  // With an empty state the machine counts as current firmware, so `bind` skips the request for a
  // device id.
  const run = {
    services: { notices, getUserId() {} },
    uiState: {},
    // Keeps only the names of the effects; error codes and token outcomes are not compared.
    sendEffect: (effects: object) => void told.push(...Object.keys(effects)),
    describe: (key: string) => key,
  } as unknown as ProvisioningRun;
  const binder = new AccountBinder(run, {
    current: { sendBindCode() {} },
    legacy: { reset() {} },
    account: { createBindCode: async () => 'code', checkBindSuccess: () => sleep(50_000) },
    token: { async start() {} },
    protocolVersion: () => 1,
  } as unknown as BinderParts);
  await binder.bind();
  return { binder, run, told, join: (sn?: string) => notices.record({ deviceId: '7', sn }) };
}
type Binding = Awaited<ReturnType<typeof beginBinding>>;

/**
 * The success without a token. When the machine itself answers 0, `bindSuccess` comes alone, as
 * the token stub reports nothing.
 */
const ADDED = ['bindSuccess', 'tokenInitSettled'];

test.each<[string, (binding: Binding) => void, string[]]>([
  [
    'before the end of its link',
    ({ binder, join }) => {
      join();
      void binder.onLinkLost();
    },
    ADDED,
  ],
  [
    'after the end of its link, which the popup takes for the end of the run',
    ({ binder, join }) => {
      void binder.onLinkLost();
      // Ends the wait but keeps the same `binding` object, so a notice within 10 seconds still
      // counts.
      binder.reset();
      setTimeout(join, 2000);
    },
    ADDED,
  ],
  [
    'when the phone has gone on to the next machine',
    ({ binder, run, join }) => {
      void binder.onLinkLost();
      binder.reset();
      // `reset` alone doesn't stop the late notice; this status does.
      Object.assign(run.uiState, { connectStatus: 'CONNECTED' });
      setTimeout(join, 2000);
    },
    [],
  ],
  [
    'when its user has given up',
    ({ binder, join }) => {
      void binder.onLinkLost();
      binder.reset();
      // Replaces `binding`, so the pending wait finds that it is outdated.
      binder.giveUp();
      setTimeout(join, 2000);
    },
    [],
  ],
  [
    'by the word of older firmware, whose link ends while the cloud is still asked',
    ({ binder }) => {
      void binder.onLegacyBound();
      void binder.onLinkLost();
      binder.reset();
    },
    ADDED,
  ],
  [
    'by the word of older firmware, when its user has given up',
    ({ binder }) => {
      void binder.onLegacyBound();
      binder.giveUp();
      void binder.onLinkLost();
    },
    [],
  ],
  ['not at all', ({ binder }) => void binder.onLinkLost(), ['bindFailed']],
  ['and its word of it is lost', ({ join }) => join(), ADDED],
  [
    'not at all, while another phone adds one',
    ({ run, join }) => {
      // Set after `bind`, as the serial numbers are compared only when the 90 seconds run out.
      Object.assign(run.uiState, { isOldDevice: true, connectedDeviceSn: 'A' });
      join('B');
    },
    ['bindFailed'],
  ],
  [
    'and says so itself',
    ({ binder, join }) => {
      join();
      binder.onReply(0);
      void binder.onLinkLost();
    },
    ['bindSuccess'],
  ],
  [
    'and refuses the code of a second tap',
    ({ binder }) => {
      // Runs up to its first await, clearing `isBound`, before the reply to the first code
      // arrives.
      void binder.bind();
      binder.onReply(0);
      setTimeout(() => binder.onReply(10_011), 10);
    },
    ['bindSuccess'],
  ],
  [
    'by the word of older firmware, which refuses the code of a second tap',
    ({ binder }) => {
      void binder.onLegacyBound();
      binder.onLegacyFailed('10011');
    },
    ADDED,
  ],
  [
    'and its own word comes behind the end of its link',
    ({ binder, join }) => {
      void binder.onLinkLost();
      binder.onReply(0);
      join();
    },
    ['bindSuccess'],
  ],
])('a machine joins the account %s', async (_, happen, expected) => {
  const binding = await beginBinding();
  happen(binding);
  // Must outlast the 90-second bind timeout, which decides the cases without any report.
  await vi.advanceTimersByTimeAsync(100_000);
  expect(binding.told).toEqual(expected);
});
