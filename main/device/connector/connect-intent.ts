/** Whether a connection is wanted, and what is known of the two channels. Replaced whole, never changed. */
export interface ConnectIntentContext {
  /** "notWant" also before anybody has asked for a connection. */
  readonly intent: 'want' | 'notWant';
  readonly local: 'down' | 'connecting' | 'up';
  readonly cloud: 'down' | 'up';
}
export type ConnectIntent = ConnectIntentContext['intent'];

export interface ConnectIntentEvent {
  type:
    | 'USER_CONNECT'
    | 'USER_DISCONNECT'
    | 'UNBIND'
    | 'AUTH_BLOCKED'
    | 'LOCAL_UP'
    | 'LOCAL_DOWN'
    | 'HEARTBEAT_TIMEOUT'
    | 'CLOUD_UP'
    | 'CLOUD_DOWN'
    | 'RECONNECT_TICK';
}

export type ConnectIntentEffect =
  | { type: 'CONNECT_LOCAL' | 'CONNECT_CLOUD' | 'SCHEDULE_RECONNECT' | 'CANCEL_RECONNECT' }
  | { type: 'DISCONNECT_LOCAL'; userInitiated: true };

export type ConnectIntentStep = [context: ConnectIntentContext, effects: ConnectIntentEffect[]];

/**
 * Carries nothing out itself: the caller has to run the effects, in their order. An event that
 * changes nothing returns the very object it was given.
 */
export function reduceConnectIntent(
  context: ConnectIntentContext,
  { type }: ConnectIntentEvent,
): ConnectIntentStep {
  const isWanted = context.intent === 'want';
  const isLocalUp = context.local === 'up';
  switch (type) {
    // A LAN that is up goes back to "connecting" too, so whoever runs CONNECT_LOCAL must send
    // LOCAL_UP again for a channel that it keeps.
    case 'USER_CONNECT':
      return [
        { ...context, intent: 'want', local: 'connecting' },
        [{ type: 'CONNECT_LOCAL' }, { type: 'CONNECT_CLOUD' }],
      ];
    case 'USER_DISCONNECT':
    case 'UNBIND':
      // The LAN stays "up" until LOCAL_DOWN arrives. By then the intent is "notWant", so that
      // event schedules no reconnect.
      return [
        { ...context, intent: 'notWant' },
        [{ type: 'DISCONNECT_LOCAL', userInitiated: true }, { type: 'CANCEL_RECONNECT' }],
      ];
    case 'AUTH_BLOCKED':
      // Both channels count as down at once, though no effect closes them.
      return [{ intent: 'notWant', local: 'down', cloud: 'down' }, [{ type: 'CANCEL_RECONNECT' }]];
    case 'LOCAL_UP':
      return [{ ...context, local: 'up' }, [{ type: 'CANCEL_RECONNECT' }]];
    case 'LOCAL_DOWN':
    case 'HEARTBEAT_TIMEOUT':
      // The cloud being up doesn't matter here: "want up up" still schedules a way back to the
      // LAN.
      return [{ ...context, local: 'down' }, isWanted ? [{ type: 'SCHEDULE_RECONNECT' }] : []];
    case 'CLOUD_UP':
      return isWanted ? [{ ...context, cloud: 'up' }, [{ type: 'CONNECT_CLOUD' }]] : [context, []];
    case 'CLOUD_DOWN':
      // "connecting" is not "up", so losing the cloud during a LAN attempt schedules a reconnect
      // as well.
      return [{ ...context, cloud: 'down' }, isWanted && !isLocalUp ? [{ type: 'SCHEDULE_RECONNECT' }] : []];
    case 'RECONNECT_TICK':
      return isWanted && !isLocalUp
        ? [{ ...context, local: 'connecting' }, [{ type: 'CONNECT_LOCAL' }]]
        : [context, []];
  }
}
