import { failureRecord } from '@/common/failure-text';
import type { Logger } from '@/common/log';
import { isRecord, mergeRecords } from '@/common/records';
import type { ApiEntry, ApiOperation, DeviceRequest } from '@/ext-framework/contract/device-api';
import type { RequestEntry, RequestRecord } from './connector-context';
import { logCopy } from './log-copy';

const LAST_REQUEST_ID = 60_000;

/** What a pipeline needs of the connector that it belongs to. */
export interface PipelineOwner {
  sendRequest(entry: RequestEntry, record: RequestRecord): Promise<unknown>;
  buildRequestBaseUrl(address: string, port?: string | number): string;
  /** The present address of the machine. */
  readonly ip?: string;
  /** Fails when another machine answers at that address. */
  assertAddress?(): Promise<void>;
  readonly logger: Logger;
}

function isRefusal(reply: unknown): boolean {
  if (!isRecord(reply)) return false;
  return 'code' in reply ? reply.code !== 0 : reply.result === 'error';
}

/** Turns device API tables into operations, and each call into one request and the data of its reply. */
export class RequestPipeline {
  private requestId = 1;

  constructor(private readonly owner: PipelineOwner) {}

  getRequestIdAndAutoIncrement(): number {
    if (this.requestId > LAST_REQUEST_ID) this.requestId = 1;
    return this.requestId++;
  }

  apiParserNext(entries: ApiEntry[], address: string): Record<string, ApiOperation> {
    return Object.fromEntries(entries.map((entry) => [entry.name, this.toOperation(entry, address)]));
  }

  /** Resolves with the data of the reply; fails with the reply itself when the device refuses. */
  async request<T = unknown>(entry: RequestEntry, args: DeviceRequest = {}): Promise<T> {
    const { logger } = this.owner;
    const id = this.getRequestIdAndAutoIncrement();
    const record = { ...buildRecord(entry, args), reqId: id };
    let reply: unknown;
    try {
      if (!entry.noLog) logger.log(`[请求#${id}]`, logCopy(record));
      reply = await this.owner.sendRequest(entry, entry.transformRequest?.(record) ?? record);
      if (!entry.noLog) logger.log(`[响应#${id}]`, logCopy(reply));
      if (entry.mustBeRecord && !isRecord(reply)) {
        reply = { code: -1, msg: `parseJSON failed ${JSON.stringify(reply)}` };
      }
      if (!isRefusal(reply)) return readReply(entry, reply) as T;
    } catch (error) {
      logger.error(`[请求#${id}] 异常`, failureRecord(error));
      throw error;
    }
    logger.error(`[请求#${id}] 业务错误`, logCopy(reply));
    if (entry.isOptional) return readReply(entry, {}) as T;
    throw reply;
  }

  private toOperation(entry: ApiEntry, address: string): ApiOperation {
    const { name, list, port, transformResult, ...rest } = entry;
    const baseURL = this.owner.buildRequestBaseUrl(address, port);
    const operation = async (args: DeviceRequest = {}) => {
      if (args.method === 'info') {
        // The phone itself will post a job to this address, which the router may have given to another machine.
        await this.owner.assertAddress?.();
        return { ...rest, baseUrl: this.owner.buildRequestBaseUrl(this.owner.ip || address, port) };
      }
      if (!list?.length) return this.request({ ...entry, baseURL }, args);
      const results = await this.runList(entry, baseURL, args);
      return transformResult ? transformResult(results) : results;
    };
    return operation as ApiOperation;
  }

  private async runList(entry: ApiEntry, baseURL: string, args: DeviceRequest): Promise<unknown[]> {
    const { does, list = [] } = entry;
    const entries = list.map((item): RequestEntry => ({ does, ...item, baseURL }));
    if (!entry.requireSequentialExecution) {
      return Promise.all(entries.map((item) => this.request(item, args)));
    }
    const results: unknown[] = [];
    for (const item of entries) {
      const last = results.at(-1);
      const given = entry.useLastResult && isRecord(last) ? mergeRecords(args, last) : args;
      results.push(await this.request(item, given));
    }
    return results;
  }
}

/** Later fields win: a `method` of the entry or of the call replaces the entry's `type`. */
function buildRecord(entry: RequestEntry, args: DeviceRequest): RequestRecord {
  const { url = '', type = 'get', params, data, ...entryFields } = entry;
  const { url: urlSuffix = '', params: callParams, data: callData, ...callFields } = args;
  const isWholeBody = callData !== undefined && callData !== null && !isRecord(callData);
  return {
    url: url + urlSuffix,
    method: type,
    params: mergeRecords(params, callParams),
    data: isWholeBody ? callData : mergeRecords(data, callData),
    ...entryFields,
    ...callFields,
  };
}

function readReply({ transformResult }: RequestEntry, reply: unknown): unknown {
  if (!isRecord(reply)) return reply;
  // Some firmware answers null when it has nothing to tell.
  const data = ('code' in reply ? reply.data : reply) ?? undefined;
  if (transformResult) return transformResult(data);
  return data ?? {};
}
