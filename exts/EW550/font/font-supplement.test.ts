/*
 * Runs FontSupplementManager against a mocked press and font service, with fake timers in place of
 * the long waits. Each test starts a write, then lets the press report, stay silent, refuse or
 * disconnect, and looks at the outcome. The write helper turns a rejection into a value, so plans
 * and failures are compared in the same way. Several tests also check that no timer is left once a
 * write has ended.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ModeConfigs } from '../modes';
import type { FontHost } from './font-host';
import { FontSupplementManager } from './font-supplement';
import { builtinPreset } from './preset';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

/** A press that knows its present names, and answers a package as the test says. */
function createFont(font: { activeSeq?: number; presetFingerprint?: string; known?: ModeConfigs } = {}) {
  const { known = {}, ...status } = font;
  // The space and the capitals must be normalized before this matches the built-in preset. The
  // status answers share this object, so a test that changes info.activeSeq changes the later
  // answers too.
  const info = { activeSeq: 0, presetFingerprint: ' 0X0868C836', ...status };
  const host = {
    getFontStatus: vi.fn(async (): Promise<unknown> => ({ info })),
    sendFontPackage: vi.fn(async (): Promise<unknown> => ({})),
    getConfigMirror: () => known,
    getFirmwareVersion: () => '0.6.1',
    declaresFontSupport: () => true,
    emitProgress: vi.fn(),
    logInfo: vi.fn(),
    logWarn: vi.fn(),
  } satisfies FontHost;
  // The preset lookup always fails here, so the cloud can't supply any font beyond the built-in
  // one.
  const backend = {
    fetchPresetCharset: vi.fn(async () => Promise.reject(new Error('offline'))),
    buildFontPackage: vi.fn(async ({ chars }: { chars: string }) => ({
      url: 'http://cloud/font',
      pkgLen: 100,
      pkgCrc32: 'ab',
      glyphCnt: [...chars].length,
      truncated: false,
      presetFingerprint: builtinPreset.fingerprint,
      missing: [] as string[],
    })),
  };
  const manager = new FontSupplementManager(host, backend);
  const write = (name: string) => {
    const outcome = manager.prepareConfigsWrite({ hotpress: { material: [{ index: 1, name }] } });
    return outcome.catch((failure) => failure);
  };
  return { host, backend, manager, info, write };
}

const report = (fontSeq: number, result: number, rest = {}) => ({ info: { fontSeq, result, ...rest } });

test.each([
  { told: report(1, 0), outcome: { attached: true, payload: { fontSeq: 1 } } },
  {
    told: report(1, 2, { detail: 'x' }),
    outcome: { code: 'EW_FONT_DOWNLOAD_FAILED', message: 'result=2 detail=x' },
  },
  { told: report(1, 3), outcome: { code: 'EW_FONT_VERIFY_FAILED' } },
  { told: report(1, 6), outcome: { code: 'EW_FONT_DEVICE_BUSY' } },
  { told: report(1, 9), outcome: { code: 'EW_FONT_UPDATE_FAILED' } },
])('a report that overtakes the answer counts: $told.info.result', async ({ told, outcome }) => {
  const { host, manager, write } = createFont();
  // Both reports arrive while the send is still running. The one for number 7 belongs to no
  // awaited supplement and must be dropped; the one for number 1 decides. The code '0' in the
  // answer counts as acceptance.
  host.sendFontPackage.mockImplementation(async () => {
    manager.handleFontReport(report(7, 0));
    manager.handleFontReport(told);
    return { code: '0' };
  });
  expect(await write('咖')).toMatchObject(outcome);
  expect(vi.getTimerCount()).toBe(0);
});

test('the press is asked when no report comes', async () => {
  const { info, write } = createFont();
  const outcome = write('咖');
  await vi.advanceTimersByTimeAsync(14_000);
  // The press changes its number without a report after 14 seconds, and the wait must have noticed
  // by second 15.
  info.activeSeq = 1;
  await vi.advanceTimersByTimeAsync(1000);
  expect(await outcome).toMatchObject({ attached: true, payload: { fontSeq: 1 } });
  expect(vi.getTimerCount()).toBe(0);
});

test.each([
  { last: 'an old number', message: 'report timeout, device activeSeq=0 < 1' },
  { last: 'nothing', message: 'report timeout and fallback query failed' },
])('a write without a report ends after 90 seconds: the press tells $last', async ({ last, message }) => {
  const { host, write } = createFont();
  const outcome = write('咖');
  await vi.advanceTimersByTimeAsync(1000);
  // The status fails only from here on, because planning needs one good answer before the wait
  // begins.
  if (last === 'nothing') host.getFontStatus.mockRejectedValue(new Error('timeout'));
  await vi.advanceTimersByTimeAsync(89_000);
  expect(await outcome).toEqual({ code: 'EW_FONT_REPORT_TIMEOUT', message });
});

test('a late answer about an ended wait does not touch the next one', async () => {
  const { host, info, manager, write } = createFont();
  const first = write('咖');
  await vi.advanceTimersByTimeAsync(89_000);
  let answer: (font: object) => void = () => undefined;
  // The next status question stays open until answer is called, so it is still running when the
  // connection ends.
  host.getFontStatus.mockReturnValueOnce(
    new Promise((resolve) => {
      answer = resolve;
    }),
  );
  await vi.advanceTimersByTimeAsync(1000);
  manager.onDisconnect();
  expect(await first).toMatchObject({ code: 'EW_FONT_UPDATE_FAILED' });
  const second = write('咖');
  await vi.advanceTimersByTimeAsync(0);
  // Both writes wait for number 1. The late answer belongs to the first wait, so the second must
  // go on until its own report comes.
  answer({ info });
  await vi.advanceTimersByTimeAsync(0);
  manager.handleFontReport(report(1, 0));
  expect(await second).toMatchObject({ payload: { fontSeq: 1 } });
});

// The text '409' is read as a number and means busy; another code, or an error without one, counts
// as a rejection.
test.each([
  { refusal: { code: '409' }, code: 'EW_FONT_DEVICE_BUSY' },
  { refusal: { code: 500 }, code: 'EW_FONT_SEND_REJECTED' },
  { refusal: new Error('timeout'), code: 'EW_FONT_SEND_REJECTED' },
])('a package that the press does not take ends the write: $code', async ({ refusal, code }) => {
  const { host, write } = createFont();
  host.sendFontPackage.mockRejectedValue(refusal);
  expect(await write('咖')).toMatchObject({ code });
  expect(vi.getTimerCount()).toBe(0);
});

test('an unknown font of the press, or one that the service fails to extend, refuses new names', async () => {
  // Even the plain 'A' is refused, since without a preset nobody can tell what the press is able
  // to draw.
  expect(await createFont({ presetFingerprint: '0x1' }).write('A')).toMatchObject({
    code: 'EW_FONT_PRESET_MISMATCH',
  });
  const { backend, host, write } = createFont();
  // The error carries the request with its token, which must not reach the log.
  const failure = Object.assign(new Error('down'), { request: { headers: { utoken: 'secret' } } });
  backend.buildFontPackage.mockRejectedValue(failure);
  expect(await write('咖')).toMatchObject({ code: 'EW_FONT_BUILD_FAILED' });
  expect(JSON.stringify(host.logWarn.mock.calls)).not.toContain('secret');
});

test('what the package lacks is told', async () => {
  const { backend, host, manager, write } = createFont();
  const build = backend.buildFontPackage.getMockImplementation()!;
  // Of the three characters 啡 is missing, and a count of 1 leaves room for 咖 only, so 壶 is
  // reported as well.
  backend.buildFontPackage.mockImplementation(async (request) => ({
    ...(await build(request)),
    missing: ['啡'],
    glyphCnt: 1,
  }));
  host.sendFontPackage.mockImplementation(async () => manager.handleFontReport(report(1, 0)));
  expect(await write('咖啡壶')).toMatchObject({ truncated: true, truncatedChars: ['啡', '壶'] });
  // A is in the preset, the space and the emoji don't count, and the repeated 咖 is told once.
  expect(manager.charsNeedingSupplement('A咖咖 😀')).toEqual(['咖']);
  manager.onDisconnect();
  expect(manager.charsNeedingSupplement('咖')).toEqual([]);
});
