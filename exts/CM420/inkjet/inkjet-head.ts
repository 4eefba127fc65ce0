import { shallowReactive } from 'vue';
import { failureText } from '@/common/failure-text';
import { isRecord } from '@/common/records';
import { askTwice } from '@/common/timing';
import type { Cm420Apis } from '../api/requests';
import type { PartExt } from '../device/cm420-ext';
import { INKJET_SEED } from './inkjet-seed';
import { cartridgeRemoved, defaultPrinterInfo, type PrinterInfo, printerDisconnected } from './printer-info';

type Fields = Partial<PrinterInfo>;
type Answer = Record<string, unknown>;

const only = (type: 'string' | 'boolean', answer: unknown, names: (keyof PrinterInfo)[]): Fields => {
  const record = isRecord(answer) ? answer : {};
  return Object.fromEntries(
    names.flatMap((name) => (typeof record[name] === type ? [[name, record[name]]] : [])),
  );
};
const flagOf = (name: keyof PrinterInfo, value: unknown): Fields =>
  typeof value === 'number' ? { [name]: value === 1 } : {};

/** The state of the four-colour inkjet head. Every change is sent to the native screens as a whole. */
export class InkjetHead {
  readonly info = shallowReactive(defaultPrinterInfo());

  /** For each question that is on its way: what the head has reported since. */
  private readonly news = new Set<Fields>();

  constructor(private readonly ext: PartExt) {}

  update(fields: Fields): void {
    for (const told of this.news) Object.assign(told, fields);
    this.show(fields);
  }

  private show(fields: Fields): void {
    const { ext, info } = this;
    Object.assign(info, fields);
    ext.emitExtMsg('ext:cm420:printerInfo', { instanceId: ext.instanceId, printerInfo: { ...info } });
  }

  /** If the head doesn't answer, its state is unknown. If only one of its parts doesn't, that keeps its last state. */
  async refresh(): Promise<PrinterInfo> {
    const told: Fields = {};
    this.news.add(told);
    const known = await this.ask().finally(() => this.news.delete(told));
    // Reports that came after the questions are newer than the answers.
    this.show({ ...known, ...told });
    return this.info;
  }

  private async ask(): Promise<Fields> {
    const { ext } = this;
    let head: Fields;
    try {
      const answer = await ext.apis!.getPrinterInfo!();
      head = {
        ...only('boolean', answer, ['calibrated']),
        ...only('string', answer, ['sn', 'version', 'tonerSN']),
      };
    } catch (error) {
      ext.logInfo('refreshPrinterInfo: no inkjet head', failureText(error));
      return defaultPrinterInfo();
    }
    const [ink, toner, cap] = await Promise.all([
      this.read('getPrinterInkStatus'),
      this.read('getPrinterTonerStatus'),
      this.read('getPrinterCapStatus'),
    ]);
    return {
      status: 'CONNECTED',
      ...head,
      ...ink,
      ...flagOf('tonerInstalled', toner?.tonerInstall),
      ...flagOf('inkCapInPlace', cap?.capStatus),
    };
  }

  private async read(name: keyof Cm420Apis): Promise<Answer | undefined> {
    try {
      return await askTwice(() => this.ext.apis![name]!<Answer>());
    } catch (error) {
      this.ext.logWarn(name, failureText(error));
      return undefined;
    }
  }

  /** Asks the machine, as it doesn't report when the user puts the cap on by hand. */
  async isCapped(): Promise<boolean> {
    const cap = await this.read('getPrinterCapStatus');
    this.update(flagOf('inkCapInPlace', cap?.capStatus));
    return !this.info.inkCapInPlace;
  }

  async connect(): Promise<void> {
    await this.refresh();
    this.update({ status: 'CONNECTED' });
  }

  disconnect(): void {
    this.update(printerDisconnected);
  }

  async takeCartridge(): Promise<void> {
    this.update({ tonerInstalled: true });
    const ink = await this.read('getPrinterInkStatus');
    if (ink && this.info.tonerInstalled) this.update(ink);
  }

  loseCartridge(): void {
    this.update(cartridgeRemoved);
  }

  /** The initialisation file of the head, as base64. */
  async handshake(): Promise<string> {
    try {
      const { base64 } = await this.ext.apis!.shakeHands!<{ base64: string }>({ data: { keys: '' } });
      if (base64) return base64;
    } catch (error) {
      this.ext.logWarn('getInkjetHandshake', failureText(error));
    }
    return INKJET_SEED;
  }
}
