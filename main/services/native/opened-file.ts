/*
 * Keeps the file address and outside data that the app was opened with, and hands later ones to
 * the page. The two paths are separate: parseOpenFilePath and the setters fill fields that the
 * getters can read at any time, while the call methods go straight to the one registered handler
 * and store nothing.
 */
import { createLogger } from '../../bridge/logger';
import { nativeClient } from '../native-client';

type FileHandler = (filePath: string, newProject: boolean) => void;
type DataHandler = (data: unknown) => void;

const logger = createLogger('[OpenFile]');

/** The file or data that the app was opened with. */
export class OpenedFileClient extends nativeClient('open_file', {}, { events: 'ignore' }) {
  fileHandler?: FileHandler;
  dataHandler?: DataHandler;
  shareFile = '';
  outsideData: unknown;

  setOpenFileHandle(handler: FileHandler): void {
    this.fileHandler = handler;
  }

  callOpenFileHandler({ filePath, newProject = true }: { filePath: string; newProject?: boolean }): void {
    logger.log('callOpenFileHandler filePath:', filePath);
    // Without a handler the path is dropped, not queued, so the handler must be registered before
    // the first call.
    this.fileHandler?.(filePath, newProject);
  }

  setOpenDataHandle(handler: DataHandler): void {
    this.dataHandler = handler;
  }

  callOpenDataHandle(data: unknown): void {
    logger.log('callOpenDataHandle data =======> ', data);
    this.dataHandler?.(data);
  }

  getFile(): string {
    logger.log('fileUrl:', this.shareFile);
    return this.shareFile;
  }

  setFile(address: string): void {
    this.shareFile = address;
  }

  setOpenDataFromOutside(data: unknown): void {
    this.outsideData = data;
  }

  getOpenData(): unknown {
    return this.outsideData;
  }

  parseOpenFilePath(pageAddress = location.href): void {
    // The value ends at "&", "=" or "#": "?fileUrl=a%20b&x=1" gives "a%20b", which is then decoded
    // to "a b".
    const encoded = /[?&]fileUrl=([^&=#]*)/.exec(pageAddress)?.[1] ?? '';
    try {
      this.shareFile = decodeURIComponent(encoded);
    } catch {
      // A name that contains a plain "%" was not encoded.
      this.shareFile = encoded;
    }
  }
}
