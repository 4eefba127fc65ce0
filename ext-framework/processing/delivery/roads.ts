import { failureText } from '@/common/failure-text';
import { sleep } from '@/common/timing';
import { type ApiEntry, type DeviceRequest, operationOf } from '../../contract/device-api';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { CommonError, raiseCommonError } from '../../core/checks/common-error';
import { isRefusal, mayBeRefusal } from './job-requests';

/** After so long without an answer from the LAN the cloud is asked as well. */
const LAN_SILENCE_MS = 1000;

export type Road = 'own' | 'cloud';

type AskedExt = Pick<DeviceExtBase, 'apis' | 'config' | 'connector'>;

interface Reply<T> {
  road: Road;
  answer: T;
}

/**
 * Sends the named stop or pause on the machine's own line and, when that keeps silent, through the cloud too. Answers by
 * which of them the machine has confirmed it; a refusal counts as its answer.
 */
export async function askByEveryRoad(
  ext: DeviceExtBase,
  name: string,
  request?: DeviceRequest,
): Promise<Road> {
  const { road } = await replyByEveryRoad(ext, name, request);
  ext.emit('HALT_ANSWERED');
  return road;
}

/** The same for a question: gives what the machine has told. */
export async function answerByEveryRoad<T>(ext: AskedExt, name: string, request?: DeviceRequest): Promise<T> {
  return (await replyByEveryRoad<T>(ext, name, request)).answer;
}

async function replyByEveryRoad<T>(ext: AskedExt, name: string, request?: DeviceRequest): Promise<Reply<T>> {
  const { connector } = ext;
  const road = connector?.isLocalConnected ? 'cloud' : 'own';
  const askCloud = async (): Promise<Reply<T>> => {
    try {
      return { road, answer: await connector!.requestByCloud!<T>(cloudEntry(ext, name), request) };
    } catch (error) {
      // It may be the cloud that refuses, not the machine.
      throw new Error(failureText(error), { cause: error });
    }
  };
  return byEveryRoad(ext, () => askOwn<T>(ext, name, request), askCloud);
}

/** Asks on the machine's own line and, when that keeps silent, through the cloud as well. */
export async function byEveryRoad<T>(
  { connector }: Pick<DeviceExtBase, 'connector'>,
  askMachine: () => Promise<T>,
  askCloud: () => Promise<T>,
): Promise<T> {
  const hasCloud = connector?.isCloudConnected && connector.requestByCloud;
  if (hasCloud && !connector.isLocalConnected) return askCloud();
  const own = askMachine();
  if (!hasCloud) return own;
  const isAnswered = own.then(() => true, isRefusal);
  if (await Promise.race([isAnswered, sleep(LAN_SILENCE_MS)])) return own;
  return Promise.any([own, askCloud()]).catch(({ errors }: AggregateError) => {
    throw errors.find(isRefusal) ?? errors.find(mayBeRefusal) ?? errors[0];
  });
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
