/*
 * Carries requests to the simulated phone over one WebSocket, and its files over HTTP. A request
 * leaves a resolver in a map under its id, and the message handler finds it there by the id in the
 * answer, so answers may come in any order.
 */
import { uuid } from '@/common/ids';

const RELAY_PORT = 9527;
const FILE_PORT = 12332;

const host = localStorage.getItem('remote_device_ip') || '127.0.0.1';
const files = `http://${host}:${FILE_PORT}`;

/**
 * An rpc answer repeats the requestId and holds response or fatal; a service answer has its
 * numeric id inside data.
 */
interface Reply {
  requestId?: string;
  response?: string;
  fatal?: string;
  type?: string;
  data?: { id: number; code: number; data?: unknown; message?: string };
}

/** Calls the app that is open on the simulated phone, as its native screens do. */
export class PhoneLine {
  private readonly socket = new WebSocket(`ws://${host}:${RELAY_PORT}`);
  private readonly waiting = new Map<string, (reply: Reply) => void>();
  /**
   * The executor runs at once and reads the socket, so the socket field has to stay above this
   * one.
   */
  private readonly opened = new Promise<void>((resolve, reject) => {
    this.socket.onopen = () => resolve();
    this.socket.onerror = () =>
      reject(new Error('The simulated phone does not answer. Is "npm start" running?'));
  });
  private lastId = 0;

  constructor() {
    this.socket.onmessage = ({ data }) => {
      const reply: Reply = JSON.parse(data);
      // Map keys are compared strictly, so the numeric id 7 has to become "7", as lastPush()
      // registered it.
      const id = reply.requestId ?? String(reply.data?.id);
      this.waiting.get(id)?.(reply);
      this.waiting.delete(id);
    };
  }

  /**
   * The response is JSON text inside the JSON message, hence the second parse. Any code but
   * SUCCESS is thrown, with the code standing in for an empty msg.
   */
  async call<T>(url: string, payload: object = {}): Promise<T> {
    const requestId = uuid();
    const { response, fatal } = await this.send(requestId, { type: 'rpc', requestId, url, payload });
    if (response === undefined) throw new Error(fatal);
    const { code, msg, data } = JSON.parse(response);
    if (code !== 'SUCCESS') throw new Error(msg || code);
    return data;
  }

  /** The last push of a name that the app has sent to the native screens. */
  async lastPush<T>(name: string): Promise<T | undefined> {
    const id = ++this.lastId;
    const request = { id, service: 'kwsExtService', method: 'getLastNotice', params: [name] };
    const { data } = await this.send(String(id), request);
    return (data?.data as { payload?: T } | undefined)?.payload;
  }

  private async send(id: string, message: object): Promise<Reply> {
    await this.opened;
    // Registered before the message leaves, so that the answer finds its resolver.
    const reply = new Promise<Reply>((resolve) => this.waiting.set(id, resolve));
    this.socket.send(JSON.stringify(message));
    return reply;
  }
}

/** The same path may hold another picture the next time. */
export const pictureUrl = (path: string) =>
  `${files}/readFile?filePath=${encodeURIComponent(path)}&at=${Date.now()}`;

/**
 * The path is relative to /AppData/, and an answer without a truthy result counts as a failure.
 */
export async function writeFile(path: string, content: BodyInit): Promise<void> {
  const url = `${files}/savefile?type=fullpath&path=${encodeURIComponent(`/AppData/${path}`)}`;
  const { result } = await (await fetch(url, { method: 'POST', body: content })).json();
  if (!result) throw new Error(`${path} was not written`);
}
