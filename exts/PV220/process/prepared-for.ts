/** The printer for which a job was prepared last: all of them share one folder for it. */
let owner: object | undefined;
/** The design that lies open, or a job that goes on after a power loss. */
export type PreparedOrigin = 'design' | 'interrupted';
let madeOf: PreparedOrigin = 'design';

export function claimPreparedJob(printer: object, origin: PreparedOrigin = 'design'): void {
  owner = printer;
  madeOf = origin;
}

/** Its user has gone: no printer gets it. */
export const disownPreparedJob = (): void => claimPreparedJob({});

export const isPreparedForAnother = (printer: object, origin: PreparedOrigin) =>
  owner !== undefined && (owner !== printer || madeOf !== origin);
