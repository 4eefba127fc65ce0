import { isRecord } from '@/common/records';
import { pause } from '@/common/timing';
import type { RequestRecord } from '../wire/connector-context';
import type { ChannelMessage } from '../wire/message-codec';

/** A machine that the cloud wrongly calls lost is asked so often: each answer has to come ahead of a list that is as wrong. */
export const ANSWER_MS = 4000;
/** Of no other request. */
const QUESTION_ID = 60_001;

/** Whether machines answer through the cloud, whatever that says of them. */
export class SignsOfLife {
  /** How many each machine has given by messages: some answer by them alone. */
  private readonly heard = new Map<string, number>();
  /** Machines that only the cloud reaches know another question. */
  readonly cloudOnlyIds = new Set<string>();

  constructor(private readonly send: (deviceId: string, question: RequestRecord) => Promise<unknown>) {}

  take(deviceId: string, { transactionId }: ChannelMessage): void {
    if (transactionId === QUESTION_ID) this.heard.set(deviceId, (this.heard.get(deviceId) ?? 0) + 1);
  }

  async isAnswering(deviceId: string): Promise<boolean> {
    const signs = this.heard.get(deviceId);
    const hasAnswered = () => this.heard.get(deviceId) !== signs;
    const ask = async (url: string, method = 'GET') => {
      const question = { reqId: QUESTION_ID, url, method, timeout: ANSWER_MS };
      const reply = await this.send(deviceId, question).catch(() => undefined);
      // The cloud wraps the machine's reply into its own, which alone says nothing of the machine.
      return isRecord(reply) && isRecord(reply.data) && reply.data.code === 0;
    };
    if (this.cloudOnlyIds.has(deviceId)) {
      for (let tries = 2; tries > 0 && !hasAnswered(); tries--) {
        void ask('/device/machineInfo', 'POST');
        await pause(ANSWER_MS / 2);
      }
      return hasAnswered();
    }
    // Not every machine knows both.
    if ((await ask('/device/machineInfo')) || (await ask('/platform/device/machine-info'))) return true;
    // Its message may come behind the cloud's reply.
    if (!hasAnswered()) await pause(ANSWER_MS / 2);
    return hasAnswered();
  }
}
