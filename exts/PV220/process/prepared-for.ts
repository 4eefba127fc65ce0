/** The printer for which a job was prepared last: all of them share one folder for it. */
let owner: object | undefined;

export function claimPreparedJob(printer: object): void {
  owner = printer;
}

/** Its user has gone: no printer gets it. */
export const disownPreparedJob = (): void => claimPreparedJob({});

export const isPreparedForAnother = (printer: object) => owner !== undefined && owner !== printer;
