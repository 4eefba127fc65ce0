import { StoreUploader } from '@/common/cloud-upload/store-uploader';
import { createLogger } from '@/main/bridge/logger';
import { objectStores } from '@/main/settings';

const logger = createLogger('[CloudUploader]');

/** Uploads files of the host, such as the attachments of a report. */
export class CloudUploader extends StoreUploader {
  constructor(baseURL: string) {
    super(baseURL, { addresses: objectStores, logger });
  }
}
