import type { DeviceExtBase } from '@/ext-framework/core/base/device-ext-base';
import type { Passage } from '@/sim/machines/join-extension';
import type { Machine } from '@/sim/machines/machine';

/** Something that a user makes a machine do, and all ways in which he can end it. */
export interface Work<E> {
  /** What has to come before it, such as a job that waits for its start. */
  prepare?(ext: E, machine: Machine): Promise<unknown>;
  begin(ext: E): Promise<unknown>;
  /** A stop fails if the user is told that it failed. */
  stops: Readonly<Record<string, (ext: E) => unknown>>;
  /** Requests that may follow a stop, such as the way home. */
  afterwards?: readonly string[];
  /** Requests of the work that a slow machine may still carry out after a stop, as they only leave it tidy. */
  tidying?: readonly string[];
  /** For a work that repeats itself for minutes: only every so many requests a stop is tried. */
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
  /** All requests of the phone pass through `pass`. */
  connect(pass: Passage): Promise<Bench<E>>;
  works: Readonly<Record<string, Work<E>>>;
  /** What the machine still does after the stop of that name; undefined if nothing. */
  activityOf(machine: Machine, stop: string): string | undefined;
}
