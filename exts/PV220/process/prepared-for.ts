/** The printer for which the last job was prepared, as all printers share one folder for that. */
let owner: object | undefined;
/** What the job was made from: the open design, or a job that is continued after a power loss. */
export type PreparedOrigin = 'design' | 'interrupted';
let madeOf: PreparedOrigin = 'design';

export function claimPreparedJob(printer: object, origin: PreparedOrigin = 'design'): void {
  owner = printer;
  madeOf = origin;
}

/** To be called when the user has left the printer: then no printer gets the job. */
export const disownPreparedJob = (): void => claimPreparedJob({});

export const isPreparedForAnother = (printer: object, origin: PreparedOrigin) =>
  owner !== undefined && (owner !== printer || madeOf !== origin);
