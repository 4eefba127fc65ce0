import type { ValueOf } from '@/common/value-set';

/** Why a channel is closed. */
export const DisconnectReason = {
  UserInitiated: 'userInitiated',
  Unbind: 'unbind',
  HeartbeatTimeout: 'heartbeatTimeout',
  Inactivity: 'inactivity',
  TransportError: 'transportError',
  RemoteClose: 'remoteClose',
  SessionTokenInvalid: 'sessionTokenInvalid',
} as const;
export type DisconnectReason = ValueOf<typeof DisconnectReason>;

/** The app closed the channel on purpose, so it does not reconnect. */
export const APP_CLOSE_CODE = 3001;
/** The app gave up a dead connection, and wants a new one. */
export const DROP_CLOSE_CODE = 3002;

export interface CloseRecord {
  code: number;
  reason: string;
}

const CHOSEN: readonly DisconnectReason[] = [DisconnectReason.UserInitiated, DisconnectReason.Unbind];

export function closeRecordOf(reason: DisconnectReason): CloseRecord {
  return { code: CHOSEN.includes(reason) ? APP_CLOSE_CODE : DROP_CLOSE_CODE, reason: 'app disconnect' };
}
