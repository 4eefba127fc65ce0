import { EventEmitter } from '@/common/events';

/** How far a machine is with admitting this app, for the prompt on the native side. */
export interface AuthStateEvent {
  ip: string;
  state: 'waiting' | 'success' | 'timeout' | 'busy' | 'occupied' | 'failed';
  /** The time in which the button must be pressed, with "waiting" only. */
  timeoutSec?: number;
}

const events = new EventEmitter<{ change: [event: AuthStateEvent] }>();

/** Returns a function that removes the listener. */
export function onAuthStateChange(listener: (event: AuthStateEvent) => void): () => void {
  events.on('change', listener);
  return () => events.off('change', listener);
}

export function emitAuthState(event: AuthStateEvent): void {
  events.emit('change', event);
}

export type AuthBlockedCode = 406 | 409 | 410 | 503;

/** The machine refuses this app. The app doesn't try again by itself, as each attempt would bother the user. */
export class AuthBlockedError extends Error {
  override readonly name = 'AuthBlockedError';

  constructor(
    readonly ip: string,
    readonly code: AuthBlockedCode,
  ) {
    super(`device refused the app (code ${code}, ip=${ip})`);
  }
}

export function isAuthBlockedError(error: unknown): error is AuthBlockedError {
  return error instanceof AuthBlockedError;
}
