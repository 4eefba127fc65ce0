/** The part of a worker's global scope that the protocols use. A message port has it too, which tests need. */
export interface WorkerScope {
  addEventListener(type: string, listener: (event: never) => void): void;
  postMessage(message: unknown, transfer?: Transferable[]): void;
}

/** The named operations of a worker; what they take is for the protocol to say. */
export type OperationTable = Record<string, (...args: never[]) => unknown>;

/** Only what the table itself names: "constructor" is no operation. */
export function operationNamed(operations: OperationTable, type: unknown) {
  return typeof type === 'string' && Object.hasOwn(operations, type) ? operations[type] : undefined;
}

const buffersByResult = new WeakMap<object, Transferable[]>();

/** Has the buffers of a result handed over in place of copied: a copy of large ones would hold up the page. */
export function handingOver<T extends object>(result: T, buffers: Transferable[]): T {
  buffersByResult.set(result, buffers);
  return result;
}

export function buffersToHandOver(result: unknown): Transferable[] {
  return (typeof result === 'object' && result && buffersByResult.get(result)) || [];
}
