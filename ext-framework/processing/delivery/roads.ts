import { failureText } from '@/common/failure-text';
import { hasPassed, sleep, withTimeout } from '@/common/timing';
import { type ApiEntry, type DeviceRequest, operationOf } from '../../contract/device-api';
import type { ExtConnector } from '../../contract/ext';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { CommonError, raiseCommonError } from '../../core/checks/common-error';
import { isRefusal, mayBeRefusal } from '../../core/errors/order-failures';

/** When the LAN has not answered for this long, the cloud is asked as well. */
const LAN_SILENCE_MS = 1000;
/** The time between two looks whether the cloud is connected again. */
const LOOK_MS = 200;
/** How long a request waits for a machine that the cloud no longer hears. Mostly the phone has no internet then. */
const UNHEARD_MS = 5000;
/** How long a stop that may still arrive holds back the next order. */
const COPY_MS = 5000;

export type Road = 'own' | 'cloud';

type AskedExt = Pick<DeviceExtBase, 'apis' | 'config' | 'connector'>;

interface Reply<T> {
  road: Road;
  answer: T;
}

/** For each machine: settles when none of its stops and pauses is on its way any more, neither by LAN nor by cloud. */
const copies = new WeakMap<object, Promise<void>>();

function noteCopy(ext: object, copied: () => Promise<unknown>): void {
  const before = copies.get(ext);
  const isOver = withTimeout(copied, COPY_MS).catch(() => undefined);
  const areOver = isOver.then(() => before);
  copies.set(ext, areOver);
}

/**
 * To be called before the next order. A stop may go by LAN and by cloud: when one has confirmed it, the copy on the other
 * may arrive late, and would end the new work. A lost connection may hold a copy back for much longer. Only callers with
 * `isPatient` wait for that, and check afterwards whether the order is still wanted.
 */
export async function settleCopies(
  ext: Pick<DeviceExtBase, 'connector'>,
  { isPatient = false } = {},
): Promise<void> {
  const copied = copies.get(ext);
  await copied;
  // The machine may have been stopped again meanwhile.
  if (copies.get(ext) === copied) copies.delete(ext);
  const start = Date.now();
  while (ext.connector?.isStopDue) {
    await sleep(LOOK_MS);
    // A stop on a lost connection may never arrive.
    if (!isPatient && hasPassed(COPY_MS, start)) raiseCommonError(CommonError.BUSY);
  }
}

/**
 * Sends a stop or pause over the machine's own connection and, when that doesn't answer, through the cloud too. Answers
 * which of the two the machine has confirmed; a refusal counts as an answer.
 */
export async function askByEveryRoad(
  ext: AskedExt & Pick<DeviceExtBase, 'emit'>,
  name: string,
  request?: DeviceRequest,
): Promise<Road> {
  const roads: Promise<unknown>[] = [];
  const copied = async () => {
    // Until the reply is there, a copy through the cloud may still be sent.
    await reply.catch(() => undefined);
    await Promise.allSettled(roads);
  };
  if (ext.connector?.requestByCloud) noteCopy(ext, copied);
  const reply = replyByEveryRoad(ext, name, request, (asked) => roads.push(asked));
  const { road } = await reply;
  ext.emit('HALT_ANSWERED');
  return road;
}

/** As `askByEveryRoad`, for a question: answers what the machine has told. */
export async function answerByEveryRoad<T>(ext: AskedExt, name: string, request?: DeviceRequest): Promise<T> {
  return (await replyByEveryRoad<T>(ext, name, request)).answer;
}

async function replyByEveryRoad<T>(
  ext: AskedExt,
  name: string,
  request?: DeviceRequest,
  onAsk?: (asked: Promise<unknown>) => void,
): Promise<Reply<T>> {
  const { connector } = ext;
  const road = connector?.isLocalConnected ? 'cloud' : 'own';
  const askCloud = async (): Promise<Reply<T>> => {
    // By now other work may have been ordered, which a late stop would end.
    if (onAsk && !copies.has(ext)) raiseCommonError(CommonError.BUSY);
    try {
      const answer = connector!.requestByCloud!<T>(cloudEntry(ext, name), request);
      onAsk?.(answer);
      return { road, answer: await answer };
    } catch (error) {
      // The refusal may come from the cloud, not from the machine.
      throw new Error(failureText(error), { cause: error });
    }
  };
  const askMachine = () => {
    const reply = askOwn<T>(ext, name, request);
    onAsk?.(reply);
    return reply;
  };
  return byEveryRoad(ext, askMachine, askCloud, { isStop: onAsk !== undefined });
}

/**
 * A stop is sent through the cloud even if that no longer hears the machine. A question is not, unless the LAN is connected:
 * an old answer would pass for live.
 */
const isCloudOpen = ({ isCloudConnected, isLocalConnected, isBrokerLost }: ExtConnector, isStop: boolean) =>
  isCloudConnected || (isBrokerLost && (isLocalConnected || isStop));

/** Asks over the machine's own connection and, when that doesn't answer, through the cloud as well. */
export async function byEveryRoad<T>(
  { connector }: Pick<DeviceExtBase, 'connector'>,
  askMachine: () => Promise<T>,
  askCloud: () => Promise<T>,
  { isStop = false } = {},
): Promise<T> {
  if (!connector?.requestByCloud) return askMachine();
  const isOpen = () => isCloudOpen(connector, isStop);
  if (isOpen() && !connector.isLocalConnected) {
    return connector.isCloudConnected ? askCloud() : withTimeout(askCloud, UNHEARD_MS);
  }
  const own = askMachine();
  const isAnswered = own.then(() => true, isRefusal);
  // After a sleep of the phone, an answer that has waited is read first: the machine may have another job by now.
  if (await withTimeout(isAnswered, LAN_SILENCE_MS).catch(() => false)) return own;
  const cloud = untilCloud(isOpen, own).then(askCloud);
  return Promise.any([own, cloud]).catch(({ errors }: AggregateError) => {
    throw errors.find(isRefusal) ?? errors.find(mayBeRefusal) ?? errors[0];
  });
}

/**
 * Waits until the cloud is connected. After a sleep or a change of network that comes long before the phone gives up a dead
 * LAN. Fails when the request over the machine's own connection ends first.
 */
async function untilCloud(isOpen: () => boolean | undefined, own: Promise<unknown>): Promise<void> {
  const isOver = () => raiseCommonError(CommonError.DISCONNECTED);
  while (!isOpen()) await Promise.race([sleep(LOOK_MS), own.then(isOver)]);
}

async function askOwn<T>(
  { apis, connector }: AskedExt,
  name: string,
  request?: DeviceRequest,
): Promise<Reply<T>> {
  const isCut = connector && !connector.isLocalConnected && !connector.isCloudConnected;
  const operation = operationOf(apis, name);
  if (isCut || !operation) raiseCommonError(CommonError.DISCONNECTED);
  return { road: 'own', answer: await operation<T>(request) };
}

/** Through the cloud every firmware speaks the new protocol. Of two entries with one name the later one counts. */
function cloudEntry(ext: AskedExt, name: string): ApiEntry {
  const { networkNew, network } = ext.config.protocols;
  const table = networkNew ?? network;
  const entries = typeof table === 'function' ? table(ext as never) : table;
  return entries!.findLast((entry) => entry.name === name)!;
}
