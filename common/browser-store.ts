import { DatabasePatience } from './database-patience';

/** The result of one database request. */
export function settle<T>(request: IDBRequest<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}

/**
 * Waits until the transaction is written. If the phone's storage is full, single requests still succeed, and only the whole
 * transaction fails.
 */
export function whenComplete(transaction: IDBTransaction): Promise<void> {
  return new Promise((resolve, reject) => {
    transaction.oncomplete = () => resolve();
    transaction.onabort = () => reject(transaction.error ?? new Error('the database has not written it'));
  });
}

/** An object store in an IndexedDB database. */
export class BrowserStore {
  readonly patience = new DatabasePatience();
  private opening?: Promise<IDBDatabase>;

  constructor(
    private readonly name: string,
    private readonly connect: () => Promise<IDBDatabase>,
  ) {}

  open(): Promise<IDBDatabase> {
    if (this.opening) return this.opening;
    const opening = this.connect();
    this.opening = opening;
    const letGo = () => this.letGo(opening);
    opening.then((database) => {
      // Closed, as a new version of the database can be opened only after all old connections are closed.
      database.onversionchange = letGo;
      database.onclose = letGo;
    }, letGo);
    return opening;
  }

  request<T>(mode: IDBTransactionMode, run: (store: IDBObjectStore) => IDBRequest<T>): Promise<T> {
    return this.patience.wait(async () => {
      const held = this.opening;
      try {
        return await this.ask(mode, run);
      } catch (error) {
        // Phones close the connections of an app that sleeps, perhaps without an event. So a failed request is repeated once
        // with a new connection.
        if (!held) throw error;
        this.letGo(held);
        return this.ask(mode, run);
      }
    });
  }

  private async ask<T>(mode: IDBTransactionMode, run: (store: IDBObjectStore) => IDBRequest<T>): Promise<T> {
    const transaction = (await this.open()).transaction(this.name, mode);
    const request = run(transaction.objectStore(this.name));
    if (mode === 'readonly') return settle(request);
    await whenComplete(transaction);
    return request.result;
  }

  private letGo(opening: Promise<IDBDatabase>): void {
    if (this.opening === opening) this.opening = undefined;
    opening.then(
      (database) => database.close(),
      () => undefined,
    );
  }
}
