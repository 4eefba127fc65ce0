import type { ApiEntry, ApiOperation } from '@/ext-framework/contract/device-api';
import type { RequestEntry } from '../wire/connector-context';
import type { FileTransferManager } from './file-transfer-manager';

/** What file transfers use of the connector that they run on. */
export interface TransferConnector {
  readonly ip: string;
  readonly isConnected: boolean;
  readonly fileManager?: FileTransferManager;
  apiParserNext(entries: ApiEntry[], address: string): Record<string, ApiOperation>;
  request<T = unknown>(entry: RequestEntry): Promise<T>;
}
