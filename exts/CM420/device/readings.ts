/*
 * Asks the machine for single facts and gives callers plain values. The pallet and working-info
 * readings also write their result into the shared device info, and the lid's is read back from
 * there, while the job time and the camera parameters are only returned. A flag that the answer
 * lacks raises an error instead of counting as false.
 */
import { isRecord, type PlainRecord } from '@/common/records';
import { askTogether } from '@/ext-framework/core/reports/ask-together';
import type { PartExt } from './cm420-ext';

/** Fails for an empty answer, which must not pass for a closed lid. */
function flagIn(answer: unknown, ...fields: string[]): boolean {
  // An answer that isn't a record is taken as the flag itself, so a bare true works as well as {
  // state: true }.
  const flags = isRecord(answer) ? fields.map((field) => answer[field]) : [answer];
  const known = flags.filter((flag) => typeof flag === 'boolean');
  if (known.length === 0) throw new Error(`the machine does not tell its ${fields.at(-1)}`);
  // One true among the fields is enough: { state: false, lidState: true } gives true.
  return known.includes(true);
}

/** Questions to the machine. */
export class Readings {
  constructor(private readonly ext: PartExt<'device' | 'off' | 'on'>) {}

  async getLidState(): Promise<boolean | undefined> {
    const { ext } = this;
    await askTogether(ext, async () => ({
      lidState: flagIn(await ext.apis!.lidState!(), 'state', 'lidState'),
    }));
    return ext.deviceInfo.lidState;
  }

  async getPalletState(): Promise<boolean> {
    const palletState = flagIn(await this.ext.apis!.getPalletState!(), 'palletState');
    this.ext.updateDeviceInfo({ palletState });
    return palletState;
  }

  async getWorkingInfo(): Promise<PlainRecord> {
    const workingInfo = (await this.ext.apis!.workingInfo!<PlainRecord>()) ?? {};
    this.ext.updateDeviceInfo({ workingInfo });
    return workingInfo;
  }

  /** How long the present job has run, in seconds. */
  async correctionProcessingTime(): Promise<{ time: number }> {
    const { singleTime } = (await this.ext.apis!.workingInfo!<PlainRecord>()) ?? {};
    // A missing time becomes the text "undefined" and then NaN, which fails the comparison below
    // just as 0 does; "12.7" gives 12.
    const time = Number.parseInt(String(singleTime), 10);
    if (time > 0) return { time };
    this.ext.logInfo('correctionProcessingTime: the machine tells none', singleTime);
    throw new Error('the machine does not tell the time of its job');
  }

  /** Null when the machine has none. */
  async getCameraCalibrationParams(name: string): Promise<PlainRecord | null> {
    const { apis } = this.ext;
    const answer = await apis!.getCameraCalibrationParams!<{ value?: unknown }>({ params: { name } });
    const value = answer?.value;
    if (typeof value !== 'string') return isRecord(value) ? value : null;
    try {
      return JSON.parse(value);
    } catch {
      // Text that isn't valid JSON counts as no parameters.
      return null;
    }
  }
}
