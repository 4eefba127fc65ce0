import type { PushTopic } from '../model/push-topics';
import type { PrintingPrinter } from '../queue/printing-parts';
import type { PushData, PushSource } from '../uv-printer';

/** The printer as its reports change it. */
export interface ReportingPrinter extends PrintingPrinter {
  readonly socketHandler: PushSource & {
    /** To be called by handlers whose topic is also waited for. */
    resolve(topic: PushTopic, data: PushData): void;
  };
  readonly services: PrintingPrinter['services'] & {
    readonly headTemp: {
      onOverheatAlarm(alarm: { head?: number; temp?: number; threshold?: number }): void;
      onOverheatCleared(): void;
      onCoolingResult(push: Record<string, unknown>): void;
    };
  };
}
