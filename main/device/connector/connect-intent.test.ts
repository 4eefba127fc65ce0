/*
 * Runs the reducer through a table in which a row gives the events, the state before, the state
 * after and the effect types in order. Effects are compared as a list, so a changed order fails as
 * well as a missing one.
 */
import { expect, test } from 'vitest';
import { type ConnectIntentContext, type ConnectIntentEvent, reduceConnectIntent } from './connect-intent';

type Row = [events: ConnectIntentEvent['type'][], before: string, after: string, effects: string[]];

/** "want up down" is the intent, the LAN and the cloud. */
function parse(text: string): ConnectIntentContext {
  // "want up down" becomes intent want, local up, cloud down. The cast checks nothing, so a
  // misspelt word in a row goes through to the reducer.
  const [intent, local, cloud] = text.split(' ');
  return { intent, local, cloud } as ConnectIntentContext;
}

test.each<Row>([
  [['USER_CONNECT'], 'notWant down down', 'want connecting down', ['CONNECT_LOCAL', 'CONNECT_CLOUD']],
  [['USER_CONNECT'], 'want up up', 'want connecting up', ['CONNECT_LOCAL', 'CONNECT_CLOUD']],
  [['USER_DISCONNECT', 'UNBIND'], 'want up up', 'notWant up up', ['DISCONNECT_LOCAL', 'CANCEL_RECONNECT']],
  [['AUTH_BLOCKED'], 'want connecting up', 'notWant down down', ['CANCEL_RECONNECT']],
  [['LOCAL_UP'], 'want connecting down', 'want up down', ['CANCEL_RECONNECT']],
  [['LOCAL_DOWN', 'HEARTBEAT_TIMEOUT'], 'want up up', 'want down up', ['SCHEDULE_RECONNECT']],
  [['LOCAL_DOWN', 'HEARTBEAT_TIMEOUT'], 'notWant up up', 'notWant down up', []],
  [['CLOUD_UP'], 'want down down', 'want down up', ['CONNECT_CLOUD']],
  [['CLOUD_UP'], 'notWant down down', 'notWant down down', []],
  [['CLOUD_DOWN'], 'want connecting up', 'want connecting down', ['SCHEDULE_RECONNECT']],
  [['CLOUD_DOWN'], 'want up up', 'want up down', []],
  [['CLOUD_DOWN'], 'notWant down up', 'notWant down down', []],
  [['RECONNECT_TICK'], 'want down up', 'want connecting up', ['CONNECT_LOCAL']],
  [['RECONNECT_TICK'], 'want up up', 'want up up', []],
  [['RECONNECT_TICK'], 'notWant down down', 'notWant down down', []],
])('%s turns "%s" into "%s"', (types, before, after, effects) => {
  // Events that share a row are alternatives, not a sequence: each starts again from the row's
  // first state.
  for (const type of types) {
    // Freezing makes a reducer that writes to its input throw instead of passing unnoticed.
    const [context, given] = reduceConnectIntent(Object.freeze(parse(before)), { type });
    expect(context).toEqual(parse(after));
    expect(given.map((effect) => effect.type)).toEqual(effects);
  }
});
