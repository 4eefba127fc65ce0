import type { DeviceExtBase } from '@/ext-framework/core/base/device-ext-base';
import type { Passage } from '@/sim/machines/join-extension';
import type { Machine } from '@/sim/machines/machine';

/** Something that a user has a machine do, and all ways in which he can end it. */
export interface Work<E> {
  /** What comes ahead of it, such as a job that waits for its start. */
  prepare?(ext: E, machine: Machine): Promise<unknown>;
  begin(ext: E): Promise<unknown>;
  /** Each fails where the user is told that it failed. */
  stops: Readonly<Record<string, (ext: E) => unknown>>;
  /** Requests that may follow a stop, such as the way home. */
  afterwards?: readonly string[];
  /** Those of its own requests that a slow machine may carry out behind a stop: they only put it in order. */
  tidying?: readonly string[];
  /** Of one that repeats itself for minutes only each so-manieth request is tried. */
  every?: number;
}

/** A phone that is connected to its machine. */
export interface Bench<E> {
  ext: E;
  machine: Machine;
  /** Ends the connection, and brings the machine to rest. */
  close(): Promise<void>;
}

export interface Line<E extends DeviceExtBase = DeviceExtBase> {
  /** All requests of the phone go by `pass`. */
  connect(pass: Passage): Promise<Bench<E>>;
  works: Readonly<Record<string, Work<E>>>;
  /** What the machine still does behind the stop of that name, or nothing. */
  activityOf(machine: Machine, stop: string): string | undefined;
}
