import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { WebSocket } from 'ws';
import { signKey } from '../cloud/sign-key';
import { encodeFrame, FrameReader, STREAM } from './frames';
import type { MachineReply } from './request';

export interface Message extends MachineReply {
  type: string;
  transactionId?: number;
  method?: string;
  url?: string;
}

interface Request {
  method?: string;
  params?: object;
  data?: unknown;
}

/** A plain client of the new protocol, as small as the tests allow. */
export class TestApp {
  sessionToken: string | undefined;
  /** The reports that the machine has sent by itself. */
  readonly notices: Message[] = [];
  private readonly id = String(Math.random());
  private readonly waiting = new Map<number, (reply: Message) => void>();
  private count = 0;
  private instruction!: WebSocket;

  constructor(private readonly origin: string) {}

  static async connect(origin: string): Promise<TestApp> {
    const app = new TestApp(origin);
    const frames = new FrameReader();
    app.instruction = await app.open('instruction');
    app.instruction.on('message', (bytes: Buffer) => {
      for (const payload of frames.read(bytes)) {
        const message: Message = JSON.parse(payload.toString());
        if (message.type === 'request') app.notices.push(message);
        else app.waiting.get(message.transactionId!)?.(message);
      }
    });
    return app;
  }

  request(url: string, { method = 'get', params = {}, data = {} }: Request = {}): Promise<Message> {
    const reqId = ++this.count;
    const { sessionToken } = this;
    const record = { url, method, params, data, reqId, sessionToken };
    this.instruction.send(encodeFrame(Buffer.from(JSON.stringify(record))));
    return new Promise((resolve) => this.waiting.set(reqId, resolve));
  }

  async parity(userID: string, token = '', userKey = signKey(userID)): Promise<Message> {
    const reply = await this.request('/user/parity', { data: { userID, userKey, timezone: 'UTC', token } });
    this.sessionToken = (reply.data as { sessionToken?: string } | undefined)?.sessionToken;
    return reply;
  }

  /** Sends a file as the machine asks for it, and answers the machine's last message. */
  async upload(filename: string, content: Buffer, channel = 7): Promise<{ code: number }> {
    const stream = await this.open('file_stream');
    const frames = new FrameReader();
    const finished = new Promise<{ code: number }>((resolve) => {
      const timer = setInterval(() => {
        const finish = this.notices.find(({ url }) => url === '/v1/filetransfer/finish');
        if (!finish) return;
        clearInterval(timer);
        this.notices.splice(this.notices.indexOf(finish), 1);
        resolve(finish.data as { code: number });
      }, 5);
    });
    stream.on('message', (bytes: Buffer) => {
      for (const packet of frames.read(bytes)) {
        const start = packet.readUIntBE(2, 5);
        const end = start + packet.readUIntBE(7, 3);
        for (let at = start; at < end; at += 65_536) {
          const head = Buffer.from([0x81, channel, 0, 0, 0, 0, 0]);
          head.writeUIntBE(at, 2, 5);
          const data = content.subarray(at, Math.min(at + 65_536, end));
          stream.send(encodeFrame(Buffer.concat([head, data]), STREAM));
        }
      }
    });
    const digestdata = createHash('md5').update(content).digest('hex');
    const data = { filetype: 1, filename, filesize: content.length, digestdata, packetsize: 65_536, channel };
    const start = await this.request('/v1/filetransfer/upload', { method: 'PUT', data });
    const result = start.code === 0 ? await finished : start;
    stream.close();
    return result;
  }

  async open(name: string): Promise<WebSocket> {
    const url = `${this.origin}/websocket?id=${this.id}&function=${name}`;
    const socket = new WebSocket(url, { rejectUnauthorized: false });
    await once(socket, 'open');
    return socket;
  }

  close(): void {
    this.instruction.close();
  }
}
