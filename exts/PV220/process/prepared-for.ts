/** The printer for which a job was prepared last: all of them share one folder for it. */
let owner: object | undefined;
/** The job goes on after a power loss: it is not the design that lies open. */
let isResumed = false;

export function claimPreparedJob(printer: object, goesOn = false): void {
  owner = printer;
  isResumed = goesOn;
}

/** Its user has gone: no printer gets it. */
export const disownPreparedJob = (): void => claimPreparedJob({});

export const isPreparedForAnother = (printer: object, goesOn = false) =>
  owner !== undefined && (owner !== printer || isResumed !== goesOn);
