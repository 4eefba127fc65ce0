import { failureText } from '@/common/failure-text';
import { hasPassed, sleep, withTimeout } from '@/common/timing';
import { type ApiEntry, type DeviceRequest, operationOf } from '../../contract/device-api';
import type { ExtConnector } from '../../contract/ext';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { CommonError, raiseCommonError } from '../../core/checks/common-error';
import { isRefusal, mayBeRefusal } from '../../core/errors/order-failures';

/** After so long without an answer from the LAN the cloud is asked as well. */
const LAN_SILENCE_MS = 1000;
/** Between two looks whether the cloud is there again. */
const LOOK_MS = 200;
/** For so long somebody waits for a machine that nobody hears of: mostly his phone has no internet then. */
const UNHEARD_MS = 5000;
/** For so long a stop that may still come holds the next order. */
const COPY_MS = 5000;

export type Road = 'own' | 'cloud';

type AskedExt = Pick<DeviceExtBase, 'apis' | 'config' | 'connector'>;

interface Reply<T> {
  road: Road;
  answer: T;
}

/** By machine: settles when none of its stops and pauses is on its way any more, by whichever road. */
const copies = new WeakMap<object, Promise<void>>();

function noteCopy(ext: object, copied: () => Promise<unknown>): void {
  const before = copies.get(ext);
  const isOver = withTimeout(copied, COPY_MS).catch(() => undefined);
  const areOver = isOver.then(() => before);
  copies.set(ext, areOver);
}

/**
 * Belongs ahead of what is ordered next. One road may have confirmed a stop long before its copy comes by the other: that
 * would end the new work, and so would one that leaves only then. A lost connection may hold one back for much longer: only
 * `isPatient` waits for that, who makes sure behind it that his order is still wanted.
 */
export async function settleCopies(
  ext: Pick<DeviceExtBase, 'connector'>,
  { isPatient = false } = {},
): Promise<void> {
  const copied = copies.get(ext);
  await copied;
  // Somebody may have stopped the machine again meanwhile.
  if (copies.get(ext) === copied) copies.delete(ext);
  const start = Date.now();
  while (ext.connector?.isStopDue) {
    await sleep(LOOK_MS);
    // Its own stop may have come first, and is not repeated for ever.
    if (!isPatient && hasPassed(COPY_MS, start)) raiseCommonError(CommonError.BUSY);
  }
}

/**
 * Sends the named stop or pause on the machine's own line and, when that keeps silent, through the cloud too. Answers by
 * which of them the machine has confirmed it; a refusal counts as its answer.
 */
export async function askByEveryRoad(
  ext: AskedExt & Pick<DeviceExtBase, 'emit'>,
  name: string,
  request?: DeviceRequest,
): Promise<Road> {
  const roads: Promise<unknown>[] = [];
  const copied = async () => {
    // It may only be due when the machine's report, or the answer to another tap, lets the next order begin.
    await reply.catch(() => undefined);
    await Promise.allSettled(roads);
  };
  if (ext.connector?.requestByCloud) noteCopy(ext, copied);
  const reply = replyByEveryRoad(ext, name, request, (asked) => roads.push(asked));
  const { road } = await reply;
  ext.emit('HALT_ANSWERED');
  return road;
}

/** The same for a question: gives what the machine has told. */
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
    // A stop that leaves only now would end the work that has been ordered since.
    if (onAsk && !copies.has(ext)) raiseCommonError(CommonError.BUSY);
    try {
      const answer = connector!.requestByCloud!<T>(cloudEntry(ext, name), request);
      onAsk?.(answer);
      return { road, answer: await answer };
    } catch (error) {
      // It may be the cloud that refuses, not the machine.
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

/** Whoever wants to stop a machine need not hear of it. What a lost one answers to a question would pass for live. */
const isCloudOpen = ({ isCloudConnected, isLocalConnected, isBrokerLost }: ExtConnector, isStop: boolean) =>
  isCloudConnected || (isBrokerLost && (isLocalConnected || isStop));

/** Asks on the machine's own line and, when that keeps silent, through the cloud as well. */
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
  // An answer that has waited while the phone slept comes first: by now the machine may have another job.
  if (await withTimeout(isAnswered, LAN_SILENCE_MS).catch(() => false)) return own;
  const cloud = untilCloud(isOpen, own).then(askCloud);
  return Promise.any([own, cloud]).catch(({ errors }: AggregateError) => {
    throw errors.find(isRefusal) ?? errors.find(mayBeRefusal) ?? errors[0];
  });
}

/**
 * Where the phone has slept or changed its network, the cloud is there again long before a dead LAN is given up. Fails when
 * the machine's own line has come to its end first.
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
