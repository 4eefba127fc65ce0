import { uuid } from '@/common/ids';
import { createLogger } from './logger';
import { type OpenSocket, RECONNECT_MS, RELAY_PORT } from './relay';

interface RemoteCall {
  type: 'rpc';
  requestId: string;
  url: string;
  payload: unknown;
}

type Outcome = { response: string } | { fatal: string };

const logger = createLogger('[remote-executor]');

/** Lets the phone call the page's endpoints while the page runs outside of the app. */
export function remoteExecutor(
  host: string,
  port = RELAY_PORT,
  openSocket: OpenSocket = (url) => new WebSocket(url),
): void {
  const address = `ws://${host}:${port}`;
  const client = `executor_${uuid()}`;

  function connect(): void {
    logger.log(`连接 ${address} (client=${client})`);
    const socket = openSocket(address);
    socket.onopen = () => {
      logger.log('已连接');
      socket.send(JSON.stringify({ client, type: 'executor_register' }));
    };
    socket.onclose = ({ code, reason }) => {
      logger.warn(`连接关闭 code=${code} reason=${reason}; ${RECONNECT_MS}ms 后重连`);
      setTimeout(connect, RECONNECT_MS);
    };
    socket.onerror = (error) => logger.error('连接错误', error);
    socket.onmessage = ({ data }) => {
      const call = readCall(data);
      if (call) void answer(socket, call);
    };
  }
  connect();
}

function readCall(data: string): RemoteCall | undefined {
  try {
    const message = JSON.parse(data);
    const isCall =
      message?.type === 'rpc' && typeof message.requestId === 'string' && typeof message.url === 'string';
    return isCall ? message : undefined;
  } catch {
    logger.warn('丢弃非 JSON 消息', data);
  }
}

async function answer(socket: WebSocket, call: RemoteCall): Promise<void> {
  const reply = { type: 'rpcResult', requestId: call.requestId, ...(await run(call)) };
  if (socket.readyState === socket.OPEN) socket.send(JSON.stringify(reply));
  // The reply is not logged, as some contain credentials.
  else logger.warn(`requestId=${call.requestId}`, '回包时 ws 已关闭，丢弃');
}

async function run({ requestId, url, payload }: RemoteCall): Promise<Outcome> {
  const fail = (fatal: string, ...details: unknown[]) => {
    logger.error(`requestId=${requestId}`, ...details, fatal);
    return { fatal };
  };
  const dispatch = globalThis.__orvelBridgeDispatch;
  if (typeof dispatch !== 'function') {
    return fail('window.__orvelBridgeDispatch 未定义；确认 initBridgeRpc() 已执行');
  }
  try {
    const response: unknown = await dispatch(url, payload);
    return typeof response === 'string' ? { response } : fail(`dispatcher 返回非 string: ${typeof response}`);
  } catch (error) {
    const text = error instanceof Error ? error.stack || `${error.name}: ${error.message}` : String(error);
    return fail(text, 'dispatcher 抛出未捕获异常');
  }
}
