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

/** How long to wait for an answer, as some firmware only reports its configuration by itself. */
const ANSWER_MS = 3000;
/** After a write, the machine usually reports its new configuration within this time. */
const TOLD_MS = 3000;
/** After this time, the native caller no longer waits for a second attempt. */
const RETRY_MS = 25_000;
/**
 * After this time a write is no longer sent: the user was told that it failed, and may already be pressing with values that
 * he has set at the machine.
 */
const LATEST_MS = { usual: 60_000, ofMaterials: 120_000 };

/** Whether the machine has refused a write because it still lacks the glyphs for it. */
function isFontNotReadyError(error: unknown): boolean {
  const { code, status, message } = (error ?? {}) as Record<'code' | 'status' | 'message', unknown>;
  return numericCode({ code: code ?? status }) === 428 || /font supplement not ready/i.test(String(message));
}

/** When the user ordered a write, and which materials he saw then. */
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
  /** One write after the other: a second one would replace the glyphs that the first still needs. */
  private readonly writes = new AsyncQueue();
  /** The press accepts writes, but has not answered the last question. */
  private isMute = false;
  /** The configuration that was known when the last write was sent. */
  private before: ModeConfigs = {};
  private lastQuestion = 0;
  /**
   * For each mode's configuration: the number of the question that it answers. What the machine reports by itself has none.
   */
  private readonly questions = new WeakMap<object, number>();

  constructor(private readonly ext: Ew550Ext) {}

  get known(): ModeConfigs {
    return extractConfigMirror(this.ext.deviceInfo);
  }

  /** Stores the modes in the same place in which the machine has sent them. */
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

  /**
   * Updates the known configuration after the machine has accepted a write. If that fails, the write still counts as done.
   */
  private mirrorProcessConfigs(written: ConfigWrite): void {
    const { known, before } = this;
    try {
      const changed = mirrorWrite(known, written);
      const modes = Object.keys(changed).filter(isMode);
      const isTold = (mode: Ew550Mode) => known[mode] !== before[mode];
      const isToldOtherwise = modes.some((mode) => isTold(mode) && !isSameData(known[mode], changed[mode]));
      const untold = writtenModes(written).filter((mode) => !isTold(mode));
      if (modes.length) this.keep(changed);
      // The press reports other values than were written: it may have a limit of its own, and heat to less.
      if (isToldOtherwise) this.readAgain();
      // If no report follows, the press may only have confirmed the write, and go on with its old values: hotter, or
      // starting by itself.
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
      // Another phone, or somebody at the press, may have changed the materials, and the report have got lost.
      else if (changesMaterials(configs) || choosesMaterial(configs)) isAnswered = await this.isAnswering();
      const plan = await ext.fontSupplement.prepareConfigsWrite(configs);
      const isOutdated = () => meansFormerMaterial(configs, tap.seen, this.known);
      // Reads again before the write is refused, as the report of a new material may be late or lost.
      if (isOutdated()) await this.read(() => ext.apis!.getConfigs!()).catch(() => undefined);
      const latest = changesMaterials(configs) ? LATEST_MS.ofMaterials : LATEST_MS.usual;
      if (Date.now() - tap.at > latest) raiseCommonError(CommonError.OPERATION_FAIL);
      // Another phone, or somebody at the press, has put another material into the slot.
      if (isOutdated()) raiseCommonError(CommonError.OPERATION_FAIL);
      ext.logInfo('setConfigs', Object.keys(plan.payload), plan.payload);
      const refusal = await this.refusalOf(plan.payload);
      // Only if the write was accepted: otherwise the network has probably failed, and the press may answer again later.
      if (!isAnswered && !refusal) {
        this.isMute = true;
        // If only one answer got lost, the next write must be checked again.
        this.readAgain();
      }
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

  /** A press that never answers is still asked, but later writes don't wait for it. */
  private isAnswering(): Promise<boolean> {
    return withTimeout(this.readAnew(), this.isMute ? 0 : ANSWER_MS).then(
      () => true,
      (error) => !(error instanceof TimeoutError),
    );
  }

  /**
   * Reads the configuration before new glyphs are made. The new font only covers the names that this phone knows, so any
   * other name would turn into boxes.
   */
  private async readAnew(): Promise<void> {
    const read = await this.read(() => this.ext.apis!.getConfigs!());
    // Some firmware only reports its configuration by itself.
    const isKnown = [read, this.known].some((configs) => Object.keys(configs).length);
    if (!isKnown) raiseCommonError(CommonError.OPERATION_FAIL);
  }

  /** Reads the configuration. What the machine has reported since the question is newer than its answer. */
  private async read(ask: () => Promise<unknown>): Promise<ModeConfigs> {
    const before = { ...this.known };
    const question = ++this.lastQuestion;
    const read = extractConfigMirror(await ask());
    this.isMute = false;
    const { known } = this;
    // If the known configuration is the late answer to an older question, this one is newer.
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
      // The refusal may come from the cloud, which has waited too long for the press: the material may still be there.
      const mayBeThere = counts.length > 0;
      if (mayBeThere && (await this.hasAdded(data, counts))) return undefined;
      // The press may have taken a hotter material, although its answer and its report got lost.
      this.readAgain();
      return { error };
    }
  }

  /** Whether the new materials are there although the write has failed: told of a failure, the user adds them again. */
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
    // Asked twice, as the material is there: if this fails, the user adds it again.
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
