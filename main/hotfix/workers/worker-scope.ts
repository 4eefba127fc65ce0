/** The part of a worker's global scope that the protocols use. A message port also has it, which is useful for tests. */
export interface WorkerScope {
  addEventListener(type: string, listener: (event: never) => void): void;
  postMessage(message: unknown, transfer?: Transferable[]): void;
}

/** The operations of a worker by name. Their arguments depend on the protocol. */
export type OperationTable = Record<string, (...args: never[]) => unknown>;

/** Only finds the table's own operations, not inherited ones such as "constructor". */
export function operationNamed(operations: OperationTable, type: unknown) {
  return typeof type === 'string' && Object.hasOwn(operations, type) ? operations[type] : undefined;
}

const buffersByResult = new WeakMap<object, Transferable[]>();

/** Marks the buffers of a result to be moved instead of copied. Copying large ones would block the page. */
export function handingOver<T extends object>(result: T, buffers: Transferable[]): T {
  buffersByResult.set(result, buffers);
  return result;
}

export function buffersToHandOver(result: unknown): Transferable[] {
  return (typeof result === 'object' && result && buffersByResult.get(result)) || [];
}
