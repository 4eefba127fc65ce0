/*
 * Starts package updates on the phone and turns their events into one promise. The answer to the
 * request only tells whether the update was accepted. The outcome arrives later as an event, so
 * processEvent settles the promise through the functions kept in `update`.
 */
import type { BridgeEvent } from '../../bridge/hub';
import { call, nativeClient } from '../native-client';

type OnProgress = (fileName: string, fileProgress: number, totalProgress: number) => void;

interface PackageUpdate {
  onProgress?: OnProgress;
  resolve(result: unknown): void;
  reject(error: unknown): void;
}

type UpdateEvent =
  | { type: 'progress'; fileName: string; fileProgress: number; totalProgress: number }
  | { type: 'result'; code: number };

const CANCELED = -2;

const calls = {
  cancelUpdatePackageData: call(undefined, { params: () => ({}) }),
};

/** The shop's own packages on the phone. Only one update can run: a second one replaces the first. */
export class ThrenwickClient extends nativeClient('thren_wick', calls) {
  private update?: PackageUpdate;

  setAppTheme(theme: unknown): void {
    this.notify('setAppTheme', [theme]);
  }

  updatePackageData(
    a: unknown,
    b: unknown,
    c: unknown,
    d: unknown,
    onProgress?: OnProgress,
  ): Promise<unknown> {
    return new Promise((resolve, reject) => {
      // Set before the request, as a quick update may send events before the answer to its start.
      this.update = { onProgress, resolve, reject };
      // An accepted start leaves the promise pending until a result event comes. A refused one
      // rejects with a plain text, not an Error, so callers can't count on a `message`.
      this.request('updatePackageData', [a, b, c, d]).then((accepted) => {
        if (!accepted) reject('download error');
      }, reject);
    });
  }

  override processEvent({ eventName, data }: BridgeEvent): void {
    if (eventName !== 'updatePackageData' || !this.update) return;
    // A promise settles only once, so a second result event for the same update changes nothing.
    const { onProgress, resolve, reject } = this.update;
    const event = data as UpdateEvent;
    if (event.type === 'progress') {
      onProgress?.(event.fileName, event.fileProgress, event.totalProgress);
    } else if (event.type === 'result') {
      // Code 0 resolves with the whole event, -2 rejects as canceled, and any other code, such as
      // 5, rejects with the general error.
      if (event.code === 0) resolve(event);
      else if (event.code === CANCELED) reject(canceledError());
      else reject(new Error('updatePackageData error'));
    }
  }
}

/**
 * The name lets callers tell a cancel from a failure without comparing messages.
 */
function canceledError(): Error {
  const error = new Error('CanceledError');
  error.name = 'CanceledError';
  return error;
}
