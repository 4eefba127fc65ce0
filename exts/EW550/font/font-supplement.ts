/*
 * Prepares configuration writes so that the machine has the glyphs for their material names before
 * they are sent. Each write passes through a queue, where its names are compared with the known
 * ones, the machine is asked for its font, and a plan is made. If glyphs are missing, the service
 * builds a package, the machine is told to fetch it, and the write waits for a report, which
 * handleFontReport passes to the pending wait. The preset is kept for one connection, and the last
 * known supplement number is shared by all writes.
 */
import { failureText } from '@/common/failure-text';
import { AsyncQueue } from '@/common/queue';
import type { ReportWait } from '@/ext-framework/core/reports/report-wait';
import type { ConfigWrite } from '../modes';
import { charsOutsidePreset } from './characters';
import type { FontPackageBackend, FontPackageResult } from './font-backend';
import { fontFailure, infoRecord, numericCode } from './font-errors';
import type { FontHost } from './font-host';
import { capCharsToBytes, type DeviceFont, type FontPlan, planFontSupplement } from './font-plan';
import { diffMaterialNames, type NameChange, normalizeMaterialNameSpaces } from './material-names';
import type { ResolvedPreset } from './preset';
import { PresetCharsetResolver } from './preset-resolver';
import { type FontReport, type ReportTimes, waitForFont } from './report-wait';

/** The service's code when it can draw none of the characters. */
const ALL_UNRENDERABLE = 16_002;
/**
 * Told to the caller for information; support itself depends on declaresFontSupport, not on a
 * comparison with this version.
 */
const MIN_FIRMWARE_VERSION = '0.6.0';

/** A write that can be sent, as the machine can draw its names by now. */
export interface ConfigWritePlan {
  /**
   * Contains fontSeq exactly when attached is true.
   */
  payload: ConfigWrite;
  namesChanged: boolean;
  /** The write names the font that it needs, so the machine checks its font first. */
  attached: boolean;
  namesAfter: string[];
  /** Some characters will show as boxes. */
  truncated: boolean;
  truncatedChars: string[];
}

export interface FontCapability {
  supported: boolean;
  reason?: string;
  firmwareVersion: string;
  minFirmwareVersion?: string;
}

type NeededPackage = Extract<FontPlan, { kind: 'NEED_PACK' }>;

/** Gives the machine the glyphs that its own font lacks, before names that need them are written. */
export class FontSupplementManager {
  private readonly presets: PresetCharsetResolver;
  /** Counts the connections. */
  private session = 0;
  /** The font of the machine that is connected now. */
  private activePreset?: ResolvedPreset;
  /**
   * Updated by each status answer, by reports that name a number and after a finished supplement.
   * A write that changes no names carries it as it stands.
   */
  private activeSeq = 0;
  /** The supplement whose report is still awaited. */
  private pending?: { fontSeq: number; wait: ReportWait<FontReport> };
  private readonly writes = new AsyncQueue();

  constructor(
    private readonly host: FontHost,
    private readonly backend: Pick<FontPackageBackend, 'buildFontPackage' | 'fetchPresetCharset'>,
    private readonly times: ReportTimes = {},
  ) {
    this.presets = new PresetCharsetResolver(backend);
  }

  getCapability(): FontCapability {
    const firmwareVersion = this.host.getFirmwareVersion();
    return this.host.declaresFontSupport()
      ? { supported: true, firmwareVersion, minFirmwareVersion: MIN_FIRMWARE_VERSION }
      : { supported: false, reason: 'UNSUPPORTED', firmwareVersion };
  }

  /** Empty while the machine's font is not known. */
  charsNeedingSupplement(text: string): string[] {
    return this.activePreset ? charsOutsidePreset(text, this.activePreset) : [];
  }

  /** Prepares one write after the other: the package of a second one would replace the glyphs of the first. */
  prepareConfigsWrite(write: ConfigWrite): Promise<ConfigWritePlan> {
    // Spaces are replaced before the names are compared, so the comparison, the glyphs and the
    // payload sent all rest on the same text.
    const payload = normalizeMaterialNameSpaces(write);
    return this.writes.pushAsync(() => this.prepare(payload));
  }

  /**
   * Without font support the write passes with no fontSeq. Unchanged names reuse the last known
   * number without asking the machine. For changed names the machine is asked first, and either
   * its present supplement is enough or supply adds a new one. A failure on the way rejects, so
   * the caller gets no payload to send. The mirror is read here, inside the queue, and so shows
   * the state when the write's turn comes.
   */
  private async prepare(payload: ConfigWrite): Promise<ConfigWritePlan> {
    const { host } = this;
    const change = diffMaterialNames(host.getConfigMirror(), payload);
    const { namesAfter, changed: namesChanged } = change;
    const plan = { payload, namesChanged, attached: false, namesAfter, truncated: false, truncatedChars: [] };
    const { supported, reason } = this.getCapability();
    if (!supported) {
      if (namesChanged) host.logWarn('EW550 字库能力不支持，材料写不做门禁直接放行', { reason });
      return plan;
    }
    if (!namesChanged) return attach(plan, this.activeSeq);

    host.emitProgress('PLANNING');
    const deviceFont = await this.askDeviceFont();
    const preset = await this.findPreset(deviceFont);
    const fontPlan = this.planFont(deviceFont, preset, change);
    if (fontPlan.kind === 'SKIP_FONT') {
      host.logInfo('EW550 字库已覆盖，跳过生成（不擦 flash）', { fontSeq: fontPlan.fontSeq });
      return attach(plan, fontPlan.fontSeq);
    }
    return this.supply(plan, fontPlan, preset.fingerprint);
  }

  /** After a reset the machine numbers its fonts from the start, so a refused write is repeated with the present number. */
  async refreshActiveSeq(): Promise<void> {
    // A failed question is logged and the old number stays; the promise is fulfilled all the same.
    await this.askDeviceFont().catch((error) =>
      this.host.logWarn('EW550 字库序号刷新失败', { error: failureText(error) }),
    );
  }

  private async askDeviceFont(): Promise<DeviceFont> {
    // An answer without info is not an error here: it counts as number 0 with an empty
    // fingerprint.
    const info = infoRecord(await this.host.getFontStatus()) ?? {};
    const { activeSeq, active, presetFingerprint } = info;
    // The number may come as text, so '7' becomes 7, and what is no number becomes 0.
    this.activeSeq = Number(activeSeq) || 0;
    return {
      activeSeq: this.activeSeq,
      active: typeof active === 'boolean' ? active : undefined,
      presetFingerprint: String(presetFingerprint ?? ''),
    };
  }

  private async findPreset({ presetFingerprint }: DeviceFont): Promise<ResolvedPreset> {
    // Noted before the lookup, because the machine may disconnect while it runs. The preset is
    // then still returned to this write but not kept for the next connection.
    const { session } = this;
    const preset = this.activePreset ?? (await this.presets.resolve(presetFingerprint));
    if (!preset) {
      this.host.logWarn('EW550 字库：设备声明支持但取不到预置表，拒绝本次材料写（不放行以免静默写入方块）', {
        deviceFingerprint: presetFingerprint,
        reason: 'the charset is unknown',
      });
      throw fontFailure('PRESET_MISMATCH');
    }
    if (session === this.session) this.activePreset = preset;
    return preset;
  }

  private planFont(
    deviceFont: DeviceFont,
    preset24: ResolvedPreset,
    { namesBefore, namesAfter }: NameChange,
  ) {
    const plan = planFontSupplement({ deviceFont, preset24, namesBefore, namesAfter });
    if (plan.kind !== 'ABORT_FINGERPRINT_MISMATCH') return plan;
    // The kept preset no longer fits what the machine tells, so the next write has to look one up
    // by the present fingerprint.
    this.activePreset = undefined;
    this.host.logWarn('EW550 字库指纹不符，中止本次材料写', plan);
    throw fontFailure('PRESET_MISMATCH');
  }

  /** Has the missing glyphs made, and waits until the machine uses them. */
  private async supply(
    plan: ConfigWritePlan,
    { fontSeq, charset, fellBackToExact }: NeededPackage,
    presetFingerprint: string,
  ): Promise<ConfigWritePlan> {
    const { host } = this;
    host.emitProgress('BUILDING', { chars: charset.length });
    host.logInfo('EW550 字库差额需生成', { fontSeq, chars: charset.length, fellBackToExact });
    const { chars, droppedLocally } = capCharsToBytes(charset);
    if (droppedLocally.length) {
      const sent = charset.length - droppedLocally.length;
      host.logWarn('EW550 字库缺字超 2048 字节上限，尾部本地裁剪', { sent, dropped: droppedLocally.length });
    }
    const fontPackage = await this.build(chars, presetFingerprint);
    // The plan goes back without fontSeq, as no new supplement exists, and the whole charset is
    // told as not drawable.
    if (!fontPackage) return { ...plan, truncated: true, truncatedChars: charset };

    const { missing, glyphCnt } = fontPackage;
    const drawable = [...chars].filter((character) => !missing.includes(character));
    // The count is taken to cover the first drawable characters in the order sent. For 咖啡壶 with 啡
    // missing and a count of 1, 咖 and 壶 are drawable and 壶 is beyond the count, so 啡 and 壶 are
    // told.
    const truncatedChars = [...missing, ...drawable.slice(glyphCnt), ...droppedLocally];
    const truncated = fontPackage.truncated || truncatedChars.length > 0;

    const report = await this.push(fontPackage, fontSeq);
    // Later writes go by the number that the machine reports, if it does; this write keeps the
    // number that was requested.
    this.activeSeq = report.activeSeq ?? fontSeq;
    const { glyphCount } = report;
    host.logInfo('EW550 字库已生效', { fontSeq, glyphCount, truncated, missing: missing.length });
    host.emitProgress('WRITING', { fontSeq, truncated, truncatedChars });
    return { ...attach(plan, fontSeq), truncated, truncatedChars };
  }

  /** Undefined if the service can draw none of the characters: then the names are written anyway. */
  private async build(chars: string, presetFingerprint: string): Promise<FontPackageResult | undefined> {
    try {
      // The await is needed: without it a rejection would leave the method without passing through
      // the catch.
      return await this.backend.buildFontPackage({ chars, presetFingerprint });
    } catch (error) {
      const code = numericCode(error);
      this.host.logWarn('EW550 字库后台生成失败', { code, error: failureText(error) });
      // Other codes, or none, stop the write. The failure has a fixed message; the cause goes to
      // the log as text.
      if (code !== ALL_UNRENDERABLE) throw fontFailure('BUILD_FAILED');
      this.host.logWarn('EW550 字库：请求字符全部不可渲染，放行材料写（屏上将显示方块）');
      return undefined;
    }
  }

  private async push(fontPackage: FontPackageResult, fontSeq: number): Promise<FontReport> {
    const { host } = this;
    const { url, pkgLen, pkgCrc32, glyphCnt, presetFingerprint } = fontPackage;
    host.emitProgress('PUSHING', { pkgLen });
    // The report may come before the answer.
    const wait = waitForFont(fontSeq, {
      // Asked when no report comes; each question also refreshes this.activeSeq.
      askActiveSeq: async () => (await this.askDeviceFont()).activeSeq,
      logWarn: (text, data) => host.logWarn(text, data),
      ...this.times,
    });
    // Must be set before the send, or a report that overtakes the answer would find no pending
    // wait and be dropped.
    this.pending = { fontSeq, wait };
    try {
      const reply = await host.sendFontPackage({
        url,
        pkg_len: pkgLen,
        pkg_crc32: pkgCrc32,
        glyph_cnt: glyphCnt,
        preset_fingerprint: presetFingerprint,
        font_seq: fontSeq,
      });
      const code = numericCode(reply);
      // Thrown into the catch below, so a refusal in the answer and a rejected call end the same
      // way. The code 0, or none, means accepted.
      if (code) throw { code, message: 'font package rejected on accept' };
    } catch (error) {
      const code = numericCode(error);
      host.logWarn('EW550 字库下发受理失败', { code, error: failureText(error) });
      const failure = fontFailure(code === 409 ? 'DEVICE_BUSY' : 'SEND_REJECTED');
      // Ends the wait as well, so that its timers don't outlive the refused package.
      wait.fail(failure);
      throw failure;
    }
    host.emitProgress('WAITING_DEVICE', { fontSeq });
    // Outside the try, so a failed download or a timeout keeps its own code and doesn't become
    // SEND_REJECTED.
    return wait.outcome;
  }

  /** Takes the reports on the font that the machine sends by itself. */
  handleFontReport(push: unknown): void {
    const report = infoRecord(push);
    if (!isFontReport(report)) {
      this.host.logWarn('EW550 字库 REPORT 载荷缺 fontSeq，丢弃', { push });
      return;
    }
    const { fontSeq, result, activeSeq } = report;
    // Taken before the report is matched, so even a report that is dropped below updates the
    // number.
    if (typeof activeSeq === 'number') this.activeSeq = activeSeq;
    const pending = this.pending?.wait.isOver ? undefined : this.pending;
    // Also true without a pending wait, since undefined never equals a number.
    if (pending?.fontSeq !== fontSeq) {
      const data = { got: fontSeq, want: pending?.fontSeq ?? null, result };
      this.host.logWarn('EW550 字库 REPORT 与在飞请求不符，丢弃（迟到帧）', data);
      return;
    }
    if (result === 0) pending.wait.end(report);
    else pending.wait.fail(failureOf(report));
  }

  onDisconnect(): void {
    this.session++;
    this.activePreset = undefined;
    const reason = 'device disconnected while waiting font REPORT';
    // Rejects the waiting write at once, so the next one in the queue need not sit out the
    // timeout.
    this.pending?.wait.fail(fontFailure('UPDATE_FAILED', reason));
  }
}

/**
 * Copies the plan and the payload, because the payload may still be the caller's own object.
 */
function attach(plan: ConfigWritePlan, fontSeq: number): ConfigWritePlan {
  return { ...plan, attached: true, payload: { ...plan.payload, fontSeq } };
}

/**
 * Only fontSeq is checked. A report without a result passes and then counts as a failed update.
 */
const isFontReport = (report: object | undefined): report is FontReport =>
  typeof (report as Partial<FontReport> | undefined)?.fontSeq === 'number';

/**
 * Results that are not listed, such as 9, become UPDATE_FAILED.
 */
const failuresByResult: Partial<Record<number, Parameters<typeof fontFailure>[0]>> = {
  2: 'DOWNLOAD_FAILED',
  3: 'VERIFY_FAILED',
  6: 'DEVICE_BUSY',
  7: 'VERIFY_FAILED',
};

const failureOf = ({ result, detail = '' }: FontReport) =>
  fontFailure(failuresByResult[result] ?? 'UPDATE_FAILED', `result=${result} detail=${detail}`);
