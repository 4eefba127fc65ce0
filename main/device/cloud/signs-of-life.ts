import { isRecord } from '@/common/records';
import { pause } from '@/common/timing';
import type { RequestRecord } from '../wire/connector-context';
import type { ChannelMessage } from '../wire/message-codec';

/**
 * How often a machine is asked that the cloud wrongly reports as lost. Each answer has to come before the next wrong list.
 */
export const ANSWER_MS = 4000;
/** An id that no other request has. */
const QUESTION_ID = 60_001;

/** Finds out whether machines answer through the cloud, whatever the cloud reports about them. */
export class SignsOfLife {
  /** How many answers each machine has sent as messages, as some answer only that way. */
  private readonly heard = new Map<string, number>();
  /** Machines that are reached only through the cloud. They need another question. */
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
      // A success of the cloud's own reply says nothing about the machine, whose reply is wrapped in it.
      return isRecord(reply) && isRecord(reply.data) && reply.data.code === 0;
    };
    if (this.cloudOnlyIds.has(deviceId)) {
      for (let tries = 2; tries > 0 && !hasAnswered(); tries--) {
        void ask('/device/machineInfo', 'POST');
        await pause(ANSWER_MS / 2);
      }
      return hasAnswered();
    }
    // Some machines know only one of the two questions.
    if ((await ask('/device/machineInfo')) || (await ask('/platform/device/machine-info'))) return true;
    // The machine's message may come after the cloud's reply.
    if (!hasAnswered()) await pause(ANSWER_MS / 2);
    return hasAnswered();
  }
}
