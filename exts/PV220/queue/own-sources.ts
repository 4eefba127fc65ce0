import type { UvPrinter } from '../uv-printer';

// All UV printers share the folder in which the phone keeps what their tasks are made of.

const keyOf = ({ instanceId }: UvPrinter) => `printSources:${instanceId}`;

/** The ids of the tasks of this printer whose source lies on the phone. */
export const ownSources = (ext: UvPrinter): string[] => ext.storage.get<string[]>(keyOf(ext), []);

const isOther = (taskId: string) => (id: string) => id !== taskId;

export const noteSource = (ext: UvPrinter, taskId: string) =>
  ext.storage.set(keyOf(ext), [...ownSources(ext).filter(isOther(taskId)), taskId]);

export const forgetSource = (ext: UvPrinter, taskId: string) =>
  ext.storage.set(keyOf(ext), ownSources(ext).filter(isOther(taskId)));
