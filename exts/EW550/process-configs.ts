import { failureText } from '@/common/failure-text';
import { isSameData } from '@/common/plain-data';
import { AsyncQueue } from '@/common/queue';
import { isRecord } from '@/common/records';
import { askTwice, startLimit, TimeoutError, withTimeout } from '@/common/timing';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { countWhereAdded, findNameMismatches, meansFormerMaterial, mirrorWrite } from './config-mirror';
import type { Ew550Ext } from './ew550-ext';
import { fontFailure, numericCode } from './font/font-errors';
import type { ConfigWritePlan } from './font/font-supplement';
import { extractConfigMirror } from './font/material-names';
import {
  type ConfigWrite,
  deletionMode,
  type Ew550Mode,
  ew550Modes,
  isMode,
  type ModeConfigs,
  materialsOf,
} from './modes';

/** Some firmware never answers what it tells by itself. */
const ANSWER_MS = 3000;
/** So soon behind a write the machine tells what it has now. */
const TOLD_MS = 3000;
/** Later the native caller would no longer hear of a second attempt. */
const RETRY_MS = 25_000;
/** By then he has heard of a failure, and somebody may be pressing with what he has set by hand. */
const LATEST_MS = { usual: 60_000, ofMaterials: 120_000 };

/** The machine doesn't have the glyphs yet that the write relies on. */
function isFontNotReadyError(error: unknown): boolean {
  const { code, status, message } = (error ?? {}) as Record<'code' | 'status' | 'message', unknown>;
  return numericCode({ code: code ?? status }) === 428 || /font supplement not ready/i.test(String(message));
}

/** When a write was tapped, and what its user saw. */
interface Tap {
  at: number;
  seen: ModeConfigs;
}

const changesMaterials = (write: ConfigWrite) =>
  Object.keys(write).some((key) => deletionMode(key) || (isMode(key) && materialsOf(write, key)));
const writtenModes = (write: ConfigWrite) =>
  Object.keys(write).flatMap((key) => (isMode(key) ? key : (deletionMode(key) ?? [])));
const choosesMaterial = (write: ConfigWrite) => ew550Modes.some((mode) => write[mode]?.select !== undefined);

/** What the press does in each of its modes, and with which materials. */
export class ProcessConfigs {
  /** A second write would replace the glyphs that the first one still needs. */
  private readonly writes = new AsyncQueue();
  /** It takes what it is told, and has left the last question unanswered. */
  private isMute = false;
  /** What was known when the last write left. */
  private before: ModeConfigs = {};
  private lastQuestion = 0;
  /** By the answer to which question a mode is known. What the machine tells by itself has none. */
  private readonly questions = new WeakMap<object, number>();

  constructor(private readonly ext: Ew550Ext) {}

  get known(): ModeConfigs {
    return extractConfigMirror(this.ext.deviceInfo);
  }

  /** Kept where the machine has told them. */
  private keep(modes: ModeConfigs): void {
    const { config } = this.ext.deviceInfo;
    this.ext.updateDeviceInfo(isRecord(config) ? { config: { ...config, ...modes } } : modes);
  }

  write(configs: ConfigWrite): Promise<void> {
    const tap = { at: Date.now(), seen: { ...this.known } };
    return this.writes.pushAsync(() => this.writeNow(configs, tap));
  }

  private async writeNow(configs: ConfigWrite, tap: Tap): Promise<void> {
    const { ext } = this;
    const { namesChanged, attached, truncated, truncatedChars, payload } = await this.send(configs, tap);
    this.mirrorProcessConfigs(payload);
    if (namesChanged && attached) await this.verifyMaterialNamesWritten(payload);
    if (!truncated || !truncatedChars.length) return;
    ext.logWarn('the machine can not draw', truncatedChars);
    ext.emitExtMsg('ext:native:toast', { text: 'device.ew550.fontTruncated', type: 'warning' });
  }

  /** The machine has taken the write, whatever becomes of its picture here. */
  private mirrorProcessConfigs(written: ConfigWrite): void {
    const { known, before } = this;
    try {
      const changed = mirrorWrite(known, written);
      const modes = Object.keys(changed).filter(isMode);
      const isTold = (mode: Ew550Mode) => known[mode] !== before[mode];
      const isToldOtherwise = modes.some((mode) => isTold(mode) && !isSameData(known[mode], changed[mode]));
      const untold = writtenModes(written).filter((mode) => !isTold(mode));
      if (modes.length) this.keep(changed);
      // It may keep to a limit of its own, and heat to less than was written.
      if (isToldOtherwise) this.readAgain();
      // Or it has only acknowledged the write, and goes on with what it had: hotter, or starting by itself.
      const shown = { ...this.known };
      const isUntold = () => untold.some((mode) => this.known[mode] === shown[mode]);
      if (untold.length) startLimit(TOLD_MS, () => isUntold() && this.readAgain());
    } catch (error) {
      this.ext.logError('setConfigs: not mirrored', failureText(error));
    }
  }

  private async send(configs: ConfigWrite, tap: Tap): Promise<ConfigWritePlan> {
    const { ext } = this;
    const attempt = async () => {
      let isAnswered = true;
      if (ext.fontSupportDeclared && changesMaterials(configs)) await this.readAnew();
      // Of what another phone or somebody at the press has put there, the report may be lost.
      else if (changesMaterials(configs) || choosesMaterial(configs)) isAnswered = await this.isAnswering();
      const plan = await ext.fontSupplement.prepareConfigsWrite(configs);
      const isOutdated = () => meansFormerMaterial(configs, tap.seen, this.known);
      // The report of a new material may be late or lost.
      if (isOutdated()) await this.read(() => ext.apis!.getConfigs!()).catch(() => undefined);
      const latest = changesMaterials(configs) ? LATEST_MS.ofMaterials : LATEST_MS.usual;
      if (Date.now() - tap.at > latest) raiseCommonError(CommonError.OPERATION_FAIL);
      // Another phone, or somebody at the press, has put another material there.
      if (isOutdated()) raiseCommonError(CommonError.OPERATION_FAIL);
      ext.logInfo('setConfigs', Object.keys(plan.payload), plan.payload);
      const refusal = await this.refusalOf(plan.payload);
      // Behind a gap of the network it may answer again.
      if (!isAnswered && !refusal) this.isMute = true;
      return { plan, refusal };
    };
    const first = await attempt();
    if (!first.refusal) return first.plan;
    const { error } = first.refusal;
    const elapsed = Date.now() - tap.at;
    if (!first.plan.attached || !isFontNotReadyError(error)) throw error;
    if (elapsed > RETRY_MS) {
      ext.logWarn('setConfigs: the font is not ready, and it is too late to try again', {
        elapsed,
        RETRY_MS,
      });
      throw error;
    }
    ext.logWarn('setConfigs: the font is not ready, trying again', { elapsed });
    if (!first.plan.namesChanged) await ext.fontSupplement.refreshActiveSeq();
    const second = await attempt();
    if (second.refusal) throw second.refusal.error;
    return second.plan;
  }

  /** A press that never answers is asked all the same, but holds no further choice up. */
  private isAnswering(): Promise<boolean> {
    const read = this.readAnew().then(() => {
      this.isMute = false;
    });
    return withTimeout(read, this.isMute ? 0 : ANSWER_MS).then(
      () => true,
      (error) => !(error instanceof TimeoutError),
    );
  }

  /** The new font covers all names of the press: one that this phone has not read would turn into boxes. */
  private async readAnew(): Promise<void> {
    const read = await this.read(() => this.ext.apis!.getConfigs!());
    // Some firmware only tells them by itself.
    const isKnown = [read, this.known].some((configs) => Object.keys(configs).length);
    if (!isKnown) raiseCommonError(CommonError.OPERATION_FAIL);
  }

  /** What the machine has told by itself since it was asked is newer than its answer. */
  private async read(ask: () => Promise<unknown>): Promise<ModeConfigs> {
    const before = { ...this.known };
    const question = ++this.lastQuestion;
    const read = extractConfigMirror(await ask());
    const { known } = this;
    // The late answer to an older question is no news.
    const isOlder = (config?: object) => Boolean(config && this.questions.get(config)! < question);
    const newest = Object.entries(read).filter(
      ([mode]) => isMode(mode) && (known[mode] === before[mode] || isOlder(known[mode])),
    );
    for (const [, config] of newest) if (isRecord(config)) this.questions.set(config, question);
    if (newest.length) this.keep(Object.fromEntries(newest));
    return read;
  }

  readAgain(): void {
    this.read(() => askTwice(() => this.ext.apis!.getConfigs!())).catch(() => undefined);
  }

  private async refusalOf(data: ConfigWrite): Promise<{ error: unknown } | undefined> {
    this.before = { ...this.known };
    const counts = countWhereAdded(this.before, data);
    try {
      await this.ext.apis!.setConfigs({ data });
      return undefined;
    } catch (error) {
      // Also a refusal may only be that of the cloud, which has waited too long for the press.
      const mayBeThere = counts.length > 0;
      if (mayBeThere && (await this.hasAdded(data, counts))) return undefined;
      // It may have taken a hotter material, and its report be lost with its answer.
      this.readAgain();
      return { error };
    }
  }

  /** Who hears of a failure adds his material once more, and the press would have it twice. */
  private async hasAdded(write: ConfigWrite, before: ReturnType<typeof countWhereAdded>): Promise<boolean> {
    const read = extractConfigMirror(
      await askTwice(() => this.ext.apis!.getConfigs!()).catch(() => undefined),
    );
    const hasGrown = before.every(([mode, count]) => (materialsOf(read, mode)?.length ?? 0) > count);
    return hasGrown && findNameMismatches(write, read).length === 0;
  }

  private async verifyMaterialNamesWritten(written: ConfigWrite): Promise<void> {
    const { ext } = this;
    ext.emitFontProgress('VERIFYING');
    // The material is there: who hears that this has failed adds it again.
    const read = await this.read(() => askTwice(() => ext.apis!.getConfigs!()));
    if (!Object.keys(read).length) {
      ext.logWarn('the names were not read back: no configuration came');
      return;
    }
    const mismatches = findNameMismatches(written, read);
    if (!mismatches.length) return;
    ext.logWarn('material names differ from those written', mismatches);
    throw fontFailure('WRITE_VERIFY_FAILED');
  }
}
