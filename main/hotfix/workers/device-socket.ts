/*
 * Runs a device's text protocol over a WebSocket and reports to the page through the RPC object.
 * The page's operations come in by name; texts from the socket are reported as messages and then
 * offered to the commands that are waiting. Those commands share one set of listeners, so several
 * can wait at once. A new socket replaces the stored one, and commands use whichever is stored
 * when they are sent.
 */
import { byteText } from '@/common/byte-text';
import { createRestartableTimeout, IntervalTimer, withTimeout } from '@/common/timing';
import { isOpen, openWebSocket, type SocketFactory } from '../../device/wire/web-socket';
import type { ReqIdRequest, ReqIdWorkerRpc } from './req-id-rpc';

export interface DeviceCommand {
  cmd: string;
  args?: string;
  /** With "get" the call waits for an answer. Other commands have none. */
  type: string;
  timeout?: number;
}

const HEARTBEAT_MS = 1000;
const SILENCE_MS = 10_000;
const ANSWER_MS = 5000;
const CLOSED_BY_PAGE = [3001, 'active disconnect'] as const;
/** The length of the header before the text of a binary message. */
const HEADER_BYTES = 10;

/**
 * A socket for a device's text commands. The device also sends reports on its own. The answer to a command is the first line
 * that begins with the command.
 */
export class DeviceSocket {
  private socket: WebSocket | undefined;
  /**
   * Six random bytes as hex pairs joined by colons. They stay the same for the life of this
   * object, also across several sockets.
   */
  private readonly socketHeartbeatId = Array.from(crypto.getRandomValues(new Uint8Array(6)), (byte) =>
    byte.toString(16).padStart(2, '0'),
  ).join(':');
  /** Listeners that wait for a certain text. Each of them gets every text. */
  private readonly socketReplyStream = new Set<(text: string) => void>();

  constructor(
    private readonly rpc: Pick<ReqIdWorkerRpc, 'send'>,
    private readonly open: SocketFactory = openWebSocket,
  ) {}

  readonly operations = {
    // The reply waits for the open event, not for the creation of the socket.
    createSocket: async ({ type, reqId, data: { url } }: ReqIdRequest<{ url: string }>) =>
      this.createSocket(url, () => this.rpc.send({ type, reqId })),
    closeSocket: async () => {
      this.socket?.close(...CLOSED_BY_PAGE);
      this.socket = undefined;
    },
    execCmd: async ({ type, reqId, data: command }: ReqIdRequest<DeviceCommand>) =>
      this.rpc.send({ type, reqId, data: await this.execute(command) }),
    request: async ({ data: text }: ReqIdRequest<string>) => {
      try {
        // Any next text counts as the answer, and it is sent as it is, without type or reqId. A
        // timeout is only logged.
        this.rpc.send(await this.ask(text, () => true, ANSWER_MS, `request timeout: ${text}`));
      } catch (error) {
        console.error(error);
      }
    },
  };

  private createSocket(url: string, onOpen: () => void): void {
    const heartbeat = new IntervalTimer(HEARTBEAT_MS, () => {
      if (isOpen(this.socket)) this.socket?.send(this.socketHeartbeatId);
      this.rpc.send({ type: 'heartbeat', data: true });
    });
    // Silence leads to a warning and leaves the socket open. The first message starts the limit,
    // not the opening.
    const silence = createRestartableTimeout(
      () => console.warn('=> socket message timeout', url),
      SILENCE_MS,
    );
    const stopTimers = () => {
      heartbeat.stop();
      silence.stop();
    };

    const socket = this.open(url);
    this.socket = socket;
    socket.addEventListener('open', () => {
      onOpen();
      this.rpc.send({ type: 'open', data: true });
      heartbeat.start();
    });
    socket.addEventListener('message', ({ data }: MessageEvent<string | ArrayBuffer>) => {
      // This comes before the check for empty text, so a binary message with only a header also
      // counts as a sign of life.
      silence.start(true);
      const text = typeof data === 'string' ? data : byteText(new Uint8Array(data).subarray(HEADER_BYTES));
      if (text === '') return;
      this.rpc.send({ type: 'message', data: text });
      // The copy fixes who gets this text, whatever happens to the set meanwhile.
      for (const offer of [...this.socketReplyStream]) offer(text);
    });
    socket.addEventListener('error', () => {
      stopTimers();
      this.rpc.send({ type: 'error', data: { url } });
    });
    socket.addEventListener('close', ({ reason, code }) => {
      stopTimers();
      // If a newer socket has been stored by now, the late close of the old one must not remove
      // it.
      if (this.socket === socket) this.socket = undefined;
      this.rpc.send({ type: 'close', data: { reason, code } });
    });
  }

  /**
   * Failures are logged and give an empty string, so the caller gets a reply in any case. For the
   * command "speed", the line "speed: 12 " loses the command, then the colon, then the blanks, and
   * "12" remains.
   */
  private async execute(command: DeviceCommand): Promise<unknown> {
    const { cmd, args, type, timeout = ANSWER_MS } = command;
    const line = args ? `${cmd} ${args}` : cmd;
    try {
      if (type !== 'get') {
        // The command itself is returned at once as the reply, without waiting for the device.
        this.socket?.send(`${line}\n`);
        return command;
      }
      const isAnswer = (text: string) => text.startsWith(cmd);
      const answer = await this.ask(line, isAnswer, timeout, `get '${cmd}' data timeout.`);
      return answer
        .slice(cmd.length)
        .replace(/^\s*[:=]?/, '')
        .trim();
    } catch (error) {
      console.error(error);
      return '';
    }
  }

  private async ask(
    line: string,
    isAnswer: (text: string) => boolean,
    timeout: number,
    failure: string,
  ): Promise<string> {
    let offer: ((text: string) => void) | undefined;
    // The listener is added before the line is sent, so an early answer is not missed. A promise
    // runs this function immediately, so offer is set by the time the finally block removes it.
    const answer = new Promise<string>((resolve) => {
      offer = (text) => isAnswer(text) && resolve(text);
      this.socketReplyStream.add(offer);
    });
    try {
      this.socket?.send(`${line}\n`);
      return await withTimeout(answer, timeout, new Error(failure));
    } finally {
      // Without this, a command that timed out would leave its listener in the set for good.
      this.socketReplyStream.delete(offer!);
    }
  }
}
